"""One's own PC whose login lies in a locked keyring."""

from desktop import KEYRING_PASSWORD
from own_pc import OwnPcTest


class LockedKeyring(OwnPcTest):
    def setUp(self):
        super().setUp()
        self.start_signed_in().stop()
        self.forget_pc()
        self.desktop.lock_keyring()

    def test_begins_as_soon_as_somebody_opens_the_keyring(self):
        self.start_remote(desktop=self.desktop)
        self.desktop.answer_keyring("Escape")
        self.wait_for_sign_in_screen()
        self.desktop.unlock_keyring()
        self.wait_for_pc(40)

    def test_asks_for_the_password_at_once_in_the_tray_too(self):
        self.start_remote("--in-tray", desktop=self.desktop)
        self.desktop.answer_keyring(*KEYRING_PASSWORD, "Return")
        self.wait_for_pc()
