import os
from concurrent.futures import ThreadPoolExecutor

import processes
from desktop import KEYRING_PASSWORD
from fixture import EndToEndTest
from installation import Installation


class LockedKeyring(EndToEndTest):
    """Where the organisation sets no key for the stores, theirs lies in the keyring."""

    def setUp(self):
        super().setUp()
        self.installation = Installation(self.folder, os.environ["MORVANE_BUILD"], self.organisation, store_key="")
        self.desktop = self.open_desktop()
        with self.start_messenger(desktop=self.desktop) as first:  # makes the key
            self.assertEqual(self.sign_in(first), "Resolve")
        self.desktop.lock_keyring()

    def sign_in(self, messenger):
        with messenger.page() as page:
            page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
            return page.ask("login", userId="hana", password="trial")[0]

    def test_page_comes_at_once_and_signing_in_waits_for_the_user(self):
        questions = self.folder / "questions"
        with questions.open("w") as file:
            monitor = processes.start(["dbus-monitor", "--session", "interface=org.freedesktop.Secret.Prompt"], stdout=file,
                                      env=os.environ | self.desktop.environment)
        self.addCleanup(processes.stop, monitor)
        messenger = self.start_messenger(desktop=self.desktop)
        window = self.desktop.wait_for_window("MorvaneTalk")
        # KDE's keyring would else put its question behind it.
        processes.wait_until(lambda: f'string "{window}"' in questions.read_text(), "the keyring asks above the window")
        with messenger.page() as page:
            page.wait_for("!document.querySelector('#other-account').hidden")
        with ThreadPoolExecutor() as page:
            outcome = page.submit(self.sign_in, messenger)
            self.desktop.answer_keyring(*KEYRING_PASSWORD, "Return")
            self.assertEqual(outcome.result(), "Resolve")

    def test_signing_in_is_refused_with_the_keyring(self):
        messenger = self.start_messenger(desktop=self.desktop)
        with ThreadPoolExecutor() as page:
            outcome = page.submit(self.sign_in, messenger)
            self.desktop.answer_keyring("Escape")
            self.assertEqual(outcome.result(), "Reject")

    def test_program_ends_without_the_users_answer(self):
        self.start_messenger(desktop=self.desktop)
        self.desktop.wait_for_window("MorvaneTalk")
