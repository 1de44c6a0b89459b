from fixture import EndToEndTest
from processes import wait_until

KEEP_TOKEN = """localStorage.setItem('qz_auth', JSON.stringify({userId: 'u1', accessToken: 'old'}))"""
ASK_SERVER = """WindowsBridge.postMessage(JSON.stringify({action: 'openUserDetail', userId: 'nobody'}))"""
NOTE_EVENTS = """events = []; addEventListener('message', ({data}) => events.push(data.event))"""

ASK_WHO_I_AM = """new Promise((settle) => {
    addEventListener('message', ({data}) => { if (data.requestTag == 'me') settle([data.statusCode, data.data]); });
    WindowsBridge.postMessage(JSON.stringify({action: 'httpRequest', requestTag: 'me', method: 'POST',
        url: 'https://elsewhere.example/api/me', deadlineMs: 20000}));
})"""


class StaySignedIn(EndToEndTest):
    def open_page(self, desktop=None):
        messenger = self.start_messenger(desktop=desktop)
        page = self.keep(messenger.page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        return messenger, page

    def sign_in(self, page):
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")

    def restart_kel(self):
        self.organisation.kel.stop()
        self.organisation.kel.start()

    def test_signs_in_by_itself_at_the_next_start(self):
        desktop = self.open_desktop()
        messenger, page = self.open_page(desktop)
        self.assertFalse(page.ask("GetCredential")[1]["autoLogin"])
        self.sign_in(page)
        page.ask("SetCredential", userId="hana", autoLogin=True)
        self.assertEqual(messenger.stop(), 0)

        _, page = self.open_page(desktop)
        credential = page.ask("GetCredential")[1]
        self.assertEqual((credential["userId"], credential["autoLogin"]), ("hana", True))
        self.assertEqual(page.ask("autoLogin")[1]["userId"], "u1")

    def test_says_what_the_user_has_to_mend_before_it_can(self):
        desktop = self.open_desktop()
        messenger, page = self.open_page(desktop)
        self.sign_in(page)
        page.ask("SetCredential", userId="hana", autoLogin=True)
        self.assertEqual(messenger.stop(), 0)

        [folder] = self.installation.home.glob(".config/MorvaneTalk/users/*")
        folder.rename(self.folder / "moved")
        folder.touch()
        _, page = self.open_page(desktop)
        page.wait_for("document.querySelector('#start-notice').innerText.includes('디스크 공간')")
        folder.unlink()
        page.wait_for_view("main")

    def test_comes_back_with_a_new_token_when_the_old_one_has_run_out(self):
        _, page = self.open_page()
        self.sign_in(page)
        page.run(KEEP_TOKEN)
        page.run(NOTE_EVENTS)
        self.organisation.people.expire_access_tokens()
        self.restart_kel()
        page.wait_for("events.includes('kelConnected')")
        token = page.wait_for("((token) => token != 'old' && token)(JSON.parse(localStorage.qz_auth).accessToken)")
        self.assertEqual(self.organisation.people.owner_of(token).user_id, "u1")
        self.assertEqual(page.run("events.filter((name) => name.startsWith('kel'))"), ["kelDisconnected", "kelConnected"])

    def test_signs_out_with_the_reason_when_a_token_is_not_replaced_in_mid_session(self):
        _, page = self.open_page()
        self.sign_in(page)
        page.run("addEventListener('message', ({data}) => { if (data.event == 'forceLogout') reason = data.reason; })")
        self.organisation.people.expire_access_tokens()
        self.organisation.people.revoke_refresh_tokens()
        page.run("WindowsBridge.postMessage(JSON.stringify({ action: 'openUserDetail', userId: 'nobody' }))")
        self.assertEqual(page.wait_for("reason"), "TOKEN_EXPIRED")
        self.assertEqual(page.ask("autoLogin")[0], "Reject")

    def test_lends_its_token_to_the_pages_own_requests(self):
        self.organisation.rest.serve("/api/me", lambda person, _: {"userId": person.user_id})
        _, page = self.open_page()
        self.sign_in(page)
        self.organisation.people.expire_access_tokens()
        self.assertEqual(page.run(ASK_WHO_I_AM), [200, {"errorCode": 0, "userId": "u1"}])

    def wait_for_refreshes(self, count):
        heard = self.organisation.heard
        heard.clear()
        wait_until(lambda: heard.count("POST /api/auth/refresh") >= count, "it asks for a new token")

    def test_outlasts_whoever_answers_in_the_servers_place(self):
        desktop = self.open_desktop()
        messenger, page = self.open_page(desktop)
        self.sign_in(page)
        page.ask("SetCredential", userId="hana", autoLogin=True)
        page.run(NOTE_EVENTS)
        for status in (200, 401, 403):
            with self.subTest(status):
                self.organisation.people.expire_access_tokens()
                self.organisation.faults = {"rest": {"/api/auth/refresh": f"page {status}"}}
                page.run(ASK_SERVER)
                self.wait_for_refreshes(2)
                self.restart_kel()
                self.wait_for_refreshes(4)
                self.organisation.faults = {}
                wait_until(lambda: self.organisation.kel.is_signed_in("u1"), "it comes back", 60)
        self.assertNotIn("forceLogout", page.run("events"))
        self.assertEqual(messenger.stop(), 0)

        self.organisation.faults = {"rest": {"/api/auth/": "page 200"}}
        _, page = self.open_page(desktop)
        self.assertEqual(page.ask("autoLogin")[0], "Reject")
        self.assertEqual(page.ask("login", userId="hana", password="guess")[0], "Reject")
        self.organisation.faults = {}
        self.assertEqual(page.ask("autoLogin")[1]["userId"], "u1")

    def test_tells_the_page_when_the_login_has_ended(self):
        _, page = self.open_page()
        self.sign_in(page)
        page.run(NOTE_EVENTS)
        self.organisation.people.revoke_refresh_tokens()
        self.restart_kel()
        page.wait_for("events.includes('forceLogout')")
        self.assertEqual(page.ask("autoLogin")[0], "Reject")
