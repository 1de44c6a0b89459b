import time

from fixture import EndToEndTest


class SignIn(EndToEndTest):
    def open_page(self):
        page = self.keep(self.start_messenger().page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        page.run("window.heard = []; addEventListener('message', ({ data }) => heard.push(data))")
        return page

    def open_signed_in_page(self):
        page = self.open_page()
        outcome, answer = page.ask("login", userId="hana", password="trial")
        self.assertEqual((outcome, answer["userId"]), ("Resolve", "u1"))
        self.assertIn("HI u1", self.organisation.heard)
        page.run("heard.length = 0")
        return page

    def wait_for_event(self, page, name):
        return page.wait_for(f"heard.find(({{ event }}) => event == '{name}')")

    def test_signs_in_by_name_and_password_and_out_again(self):
        page = self.open_signed_in_page()
        self.assertEqual(page.ask("logout"), ["Resolve", {}])
        self.assertEqual(page.ask("login", userId="duri", password="trial")[1]["userId"], "u2")

    def test_says_that_the_password_is_wrong(self):
        outcome, answer = self.open_page().ask("login", userId="hana", password="guess")
        self.assertEqual((outcome, answer["errorCode"]), ("Reject", 1001))
        self.assertNotIn("HI u1", self.organisation.heard)

    def test_comes_back_when_the_server_does(self):
        page = self.open_signed_in_page()
        self.organisation.kel.stop()
        self.wait_for_event(page, "kelDisconnected")
        self.organisation.kel.start()
        self.wait_for_event(page, "kelConnected")
        self.assertEqual(page.ask("autoLogin")[1]["userId"], "u1")

    def test_stays_out_after_a_sign_out_during_a_reconnect(self):
        page = self.open_signed_in_page()
        self.organisation.kel.stop()
        self.wait_for_event(page, "kelDisconnected")
        self.assertEqual(page.ask("logout"), ["Resolve", {}])
        self.organisation.heard.clear()
        self.organisation.kel.start()
        time.sleep(4)  # the first attempt comes after three seconds at the latest
        self.assertEqual(list(self.organisation.heard), [])

    def test_signs_out_when_the_server_refuses_the_login(self):
        page = self.open_signed_in_page()
        self.organisation.faults = {"rest": {"/api/auth/refresh": 401}}
        self.organisation.kel.stop()
        self.organisation.kel.start()
        self.assertEqual(self.wait_for_event(page, "forceLogout")["reason"], "TOKEN_EXPIRED")
