import time

from fixture import EndToEndTest


class SignIn(EndToEndTest):
    def open_page(self):
        page = self.keep(self.start_messenger().page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        return page

    def open_signed_in_page(self):
        page = self.open_page()
        outcome, answer = page.ask("login", userId="hana", password="trial")
        self.assertEqual((outcome, answer["userId"]), ("Resolve", "u1"))
        self.assertIn("HI u1", self.organisation.heard)
        return page

    def test_signs_in_by_name_and_password_and_out_again(self):
        page = self.open_signed_in_page()
        self.assertEqual(page.ask("logout"), ["Resolve", {}])
        self.assertEqual(page.ask("login", userId="duri", password="trial")[1]["userId"], "u2")

    def test_says_that_the_password_is_wrong(self):
        outcome, answer = self.open_page().ask("login", userId="hana", password="guess")
        self.assertEqual((outcome, answer["errorCode"]), ("Reject", 1001))
        self.assertNotIn("HI u1", self.organisation.heard)

    def test_stays_out_after_a_sign_out_during_a_reconnect(self):
        page = self.open_signed_in_page()
        page.run("heard = []; addEventListener('message', ({ data }) => heard.push(data.event))")
        self.organisation.kel.stop()
        page.wait_for("heard.includes('kelDisconnected')")
        self.assertEqual(page.ask("logout"), ["Resolve", {}])
        self.organisation.heard.clear()
        self.organisation.kel.start()
        time.sleep(4)  # the first attempt comes after three seconds at the latest
        self.assertEqual(list(self.organisation.heard), [])
