import threading
import time

from fixture import EndToEndTest
from processes import be_patient
from trial import pages


class FrontEnd(EndToEndTest):
    """What people see and do, by mouse and keyboard."""

    def open_page(self, desktop=None):
        self.messenger = self.start_messenger(desktop=desktop)
        return self.keep(self.messenger.page())

    def text_of(self, page, selector):
        return page.run(f"document.querySelector('{selector}').innerText")

    def test_says_what_is_wrong_and_signs_in_at_the_second_try(self):
        page = self.open_page()
        page.sign_in("hana", password="guess")
        page.wait_for("document.querySelector('#sign-in-error').innerText.includes('비밀번호')")
        page.sign_in("hana")
        page.wait_for_view("main")

    def test_shows_colleagues_by_department_and_by_name(self):
        page = self.open_page()
        page.sign_in("hana")
        page.wait_for_view("main")
        page.click("#people-tab")
        page.click_when_there("#organisation [data-dept-id=d3] summary")
        page.click_when_there("#organisation [data-user-id=u3]")
        page.wait_for("document.querySelector('#profile').innerText.includes('sena@trial.example')")

        page.click("#search")
        page.type("두리")
        page.click_when_there("#search-results [data-user-id=u2]")
        page.wait_for("document.querySelector('#profile').innerText.includes('duri@trial.example')")

        page.click("#me")
        page.wait_for("document.querySelector('#profile').innerText.includes('hana@trial.example')")
        self.assertGreater(page.run("document.querySelector('#profile .avatar').getBoundingClientRect().top"), 36)

    def test_tells_when_the_line_is_down_and_when_it_is_back(self):
        page = self.open_page()
        page.sign_in("hana")
        page.wait_for_view("main")
        page.click_when_there("#rooms [data-channel-code=r2]")
        page.wait_for("document.activeElement.id == 'chat-text'")
        self.organisation.kel.stop()
        page.wait_for("document.querySelector('#connection').dataset.state == 'down'")
        page.type("들리세요?")
        page.press("Enter")
        page.wait_for("document.querySelector('#send-error').innerText == '연결되면 다시 보내 주세요'")
        self.organisation.kel.start()
        page.wait_for("document.querySelector('#connection').dataset.state == 'back'")
        self.assertEqual(page.run("[document.querySelector('#send-error').innerText, document.activeElement.value]"),
                         ["", "들리세요?"])

    def test_signs_out_at_a_click_and_by_itself_when_the_login_has_ended(self):
        page = self.open_page()
        page.sign_in("hana")
        page.wait_for_view("main")
        page.click("#sign-out")
        page.sign_in("duri")
        page.wait_for("document.querySelector('#greeting').innerText.includes('이두리 님')")

        self.organisation.people.revoke_refresh_tokens()
        self.organisation.kel.stop()
        self.organisation.kel.start()
        page.wait_for_view("sign-in")
        self.assertIn("만료", self.text_of(page, "#sign-in-error"))

    def test_stays_signed_in_over_a_reload_and_a_restart_without_the_server(self):
        desktop = self.open_desktop()
        page = self.open_page(desktop)
        page.sign_in("hana")
        page.wait_for_view("main")
        page.run("location.reload()")
        page.wait_for_view("main")
        self.assertEqual(self.messenger.stop(), 0)

        self.organisation.kel.stop()
        page = self.open_page(desktop)
        page.wait_for("document.querySelector('#start-notice').innerText.includes('다시 시도')")
        self.organisation.kel.start()
        page.wait_for_view("main")

    def test_comes_back_after_a_script_that_never_ends(self):
        desktop = self.open_desktop()
        page = self.open_page(desktop)
        page.wait_for_view("sign-in")
        window = desktop.wait_for_window("MorvaneTalk")
        is_loaded = threading.Event()

        def serve(request):
            is_loaded.set()
            return pages.find(request.path)
        self.organisation.web.serve("/static/qz/index.html", serve)
        page.run("setTimeout(() => { for (;;); })")
        time.sleep(1)
        desktop.click(window, 200, 300)
        self.assertTrue(is_loaded.wait(be_patient(40)))
        self.keep(self.messenger.page()).wait_for_view("sign-in")
