import time

from fixture import EndToEndTest
from processes import be_patient, wait_until


class Portal(EndToEndTest):
    """Signing in without a password."""

    def setUp(self):
        super().setUp()
        self.links = []

    def make_link(self, login_id):
        self.links.append(self.organisation.make_portal_link(login_id))
        return self.links[-1]

    def start_page(self, *arguments, desktop=None):
        return self.keep(self.start_messenger(*arguments, desktop=desktop).page())

    def open_link(self, link):
        """While the program runs; returns once the server has said what it thinks of the ticket."""
        self.organisation.heard.clear()
        self.assertEqual(self.start_messenger(link).process.wait(be_patient(10)), 0)
        wait_until(lambda: "POST /api/auth/login/sso" in self.organisation.heard, "the ticket is tried")

    def wait_for_me(self, page, name):
        page.wait_for_view("main")
        page.wait_for(f"document.querySelector('#me').innerText.includes('{name}')")

    def answer_question(self, desktop, *keys):
        """Whether another account may take the place of the one that is signed in: "no" has the focus."""
        question = desktop.wait_for_window("다른 계정으로 로그인")
        desktop.run("xdotool", "windowactivate", "--sync", question, "key", "--delay", "100", *keys)
        wait_until(lambda: not desktop.visible_window("다른 계정으로 로그인"), "it is answered")

    def assert_unlogged(self, *secrets):
        logs = [file for file in self.installation.home.rglob("*.log")]
        self.assertTrue(logs)
        for secret in secrets:
            for part in (secret[:8], secret[-8:]):
                self.assertEqual([log for log in logs if part.encode() in log.read_bytes()], [])

    def tickets(self):
        return [link.partition("?t=")[2] for link in self.links]

    def test_link_signs_in_and_leaves_the_session_of_the_same_account_alone(self):
        page = self.start_page(self.make_link("hana"))
        self.wait_for_me(page, "김하나")
        page.run("events = []; addEventListener('message', ({ data }) => events.push(data.event))")
        for link in (self.links[0], self.make_link("hana")):
            self.open_link(link)
        time.sleep(1)  # whoever signs in anew has begun by then
        self.assertNotIn("HI u1", self.organisation.heard)
        self.assertNotIn("kelDisconnected", page.run("events"))
        self.wait_for_me(page, "김하나")
        self.assert_unlogged(*self.tickets())

    def test_link_to_a_strangers_account_takes_nobody_there_unasked(self):
        desktop = self.open_desktop()
        page = self.start_page(self.make_link("hana"), desktop=desktop)
        self.wait_for_me(page, "김하나")
        self.open_link(self.make_link("duri"))
        desktop.wait_for_window("다른 계정으로 로그인")
        page.answer("sendChat", channelCode="r1", contents="아직 저예요")
        self.answer_question(desktop, "Return")
        page.answer("sendChat", channelCode="r1", contents="그대로 저예요")
        self.assertEqual([chat["sendUserId"] for chat in self.organisation.rooms.by_code["r1"].chats
                          if chat["contents"].endswith("저예요")], ["u1", "u1"])
        self.assertNotIn("HI u2", self.organisation.heard)
        self.wait_for_me(page, "김하나")

        # The user's own link, clicked while a stranger's still asks, is what counts.
        self.open_link(self.make_link("duri"))
        desktop.wait_for_window("다른 계정으로 로그인")
        self.open_link(self.make_link("hana"))
        wait_until(lambda: not desktop.visible_window("다른 계정으로 로그인"), "nobody asks any more")
        self.wait_for_me(page, "김하나")

    def test_link_of_another_account_leaves_nothing_of_the_first(self):
        desktop = self.open_desktop()
        page = self.start_page(self.make_link("hana"), desktop=desktop)
        self.wait_for_me(page, "김하나")
        self.open_link(self.make_link("duri"))
        self.answer_question(desktop, "Tab", "space")
        self.wait_for_me(page, "이두리")

        # The line is down: the first account makes room all the same, and doesn't come back with the line.
        self.organisation.kel.stop()
        page.wait_for("document.querySelector('#connection').dataset.state == 'down'")
        self.open_link(self.make_link("hana"))
        self.answer_question(desktop, "Tab", "space")
        page.wait_for_view("sign-in")
        self.assertEqual(page.run("document.querySelector('#me').innerText + document.querySelector('#rooms').innerText"), "")
        self.organisation.heard.clear()
        self.organisation.kel.start()
        time.sleep(4)  # the first reconnect comes after three seconds at the latest
        self.assertNotIn("HI u2", self.organisation.heard)
        self.open_link(self.make_link("hana"))
        self.wait_for_me(page, "김하나")

    def test_link_that_starts_the_program_leaves_who_stays_signed_in(self):
        desktop = self.open_desktop()
        messenger, page = None, None

        def restart(*arguments):
            nonlocal messenger, page
            if messenger:
                self.assertEqual(messenger.stop(), 0)
            self.organisation.heard.clear()
            messenger = self.start_messenger(*arguments, desktop=desktop)
            page = self.keep(messenger.page())

        restart()
        page.sign_in("hana")
        self.wait_for_me(page, "김하나")
        wait_until(lambda: page.answer("GetCredential")["autoLogin"], "the login is kept")
        restart(self.make_link("duri"))
        self.answer_question(desktop, "Return")
        self.wait_for_me(page, "김하나")
        self.assertNotIn("HI u2", self.organisation.heard)
        restart(self.make_link("hana"))
        self.wait_for_me(page, "김하나")

        restart(self.make_link("duri"))
        self.answer_question(desktop, "Tab", "space")
        self.wait_for_me(page, "이두리")
        restart()
        page.wait_for_view("sign-in")

    def test_refused_ticket_leads_to_the_usual_sign_in(self):
        page = self.start_page("varnetalk://open?t=invented")
        page.sign_in("hana")
        self.wait_for_me(page, "김하나")

    def test_qr_token_leaves_no_login_in_the_keyring(self):
        desktop = self.open_desktop()
        page = self.start_page(desktop=desktop)
        page.sign_in("duri")
        self.wait_for_me(page, "이두리")
        wait_until(lambda: page.answer("GetCredential")["autoLogin"], "the login is kept")
        token = self.organisation.people.issue_tokens(self.organisation.people.by_id["u1"]).refresh
        self.assertEqual(page.answer("ssoLogin", userId="u1", refreshToken=token)["userId"], "u1")
        credential = page.answer("GetCredential")
        self.assertEqual((credential["userId"], credential["autoLogin"]), ("", False))
        self.assert_unlogged(token)

    def test_link_opens_nothing_once_the_debian_package_is_gone(self):
        menu_entry = self.installation.home / ".local/share/applications/MorvaneTalk.desktop"
        menu_entry.parent.mkdir()
        menu_entry.write_text("[Desktop Entry]\nTryExec=/usr/lib/morvanetalk/removed\n")
        self.assertEqual(self.start_messenger(self.make_link("hana")).process.wait(be_patient(10)), 0)
