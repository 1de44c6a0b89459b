import json

from fixture import EndToEndTest


def ask(page, action, **details):
    """What the page gets when it asks for this: ["Resolve", its answer] or ["Reject", the error]."""
    request = json.dumps(details | {"action": action})
    return page.run(f"""new Promise((settle) => {{
        for (const outcome of ['Resolve', 'Reject'])
            window[`_{action}${{outcome}}`] = (value) => settle([outcome, value]);
        WindowsBridge.postMessage({json.dumps(request)});
    }})""")


class SignIn(EndToEndTest):
    def open_page(self):
        page = self.keep(self.start_messenger().page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        return page

    def test_signs_in_by_name_and_password_and_out_again(self):
        page = self.open_page()
        outcome, answer = ask(page, "login", userId="hana", password="trial")
        self.assertEqual((outcome, answer["userId"]), ("Resolve", "u1"))
        self.assertIn("HI u1", self.organisation.heard)

        self.assertEqual(ask(page, "logout"), ["Resolve", {}])
        self.assertEqual(ask(page, "login", userId="duri", password="trial")[1]["userId"], "u2")

    def test_says_that_the_password_is_wrong(self):
        outcome, answer = ask(self.open_page(), "login", userId="hana", password="guess")
        self.assertEqual((outcome, answer["errorCode"]), ("Reject", 1001))
        self.assertNotIn("HI u1", self.organisation.heard)
