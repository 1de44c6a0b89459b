"""What the tests of one's own PC have in common, which opens without anybody's yes."""

import ssl
import subprocess
import tempfile
import urllib.request

import widgets
from processes import wait_until
from remote_fixture import RemoteControlTest

SIGN_IN, WAITING_ROOM = "/api/auth/remote-host/", "/api/remote/own-hosts/"


def sign_in_by_browser(organisation, opened):
    """As whoever is signed in there. The address stands in this file, as soon as the program has opened it."""
    address = wait_until(lambda: opened.exists() and opened.read_text().strip(), "the browser is open")
    opened.unlink()
    trust = ssl.create_default_context(cafile=organisation.authority.certificate)
    browser = urllib.request.build_opener(
        urllib.request.HTTPSHandler(context=trust), urllib.request.HTTPCookieProcessor())
    with browser.open(address) as answer:
        return answer.read().decode()


class OwnPcTest(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.backend = self.organisation.own_devices
        self.opened = self.installation.record_openings()
        self.desktop = self.open_desktop()
        self.addCleanup(self.assert_files_hold_no_secret)

    def leave_code(self, user_id="u1"):
        """Where a program looks for one, which asks no question about it."""
        folder = self.installation.home / ".local/share/org.morvane.talk/remote"
        folder.mkdir(parents=True, exist_ok=True)
        (folder / "own_device_pair.json").write_text(f'{{"code": "{self.backend.make_code(user_id)}"}}')

    def use_browser(self):
        self.press("SsoQZ 로그인")
        self.assertIn("이 창을 닫고", sign_in_by_browser(self.organisation, self.opened))

    def start_signed_in(self):
        self.leave_code()
        remote = self.start_remote(desktop=self.desktop)
        self.wait_for_pc()
        return remote

    def wait_for_pc(self, patience=20):
        """Until the backend can reach it. Returns what that knows of it."""
        return wait_until(self.backend.find_waiting, "the PC waits", patience)

    def forget_pc(self):
        """What the backend knows of it, but for its login: a program that was killed seems to wait for a while."""
        self.backend.devices.clear()

    def press(self, text):
        widgets.press(self.desktop, text)

    def wait_for_text(self, text, patience=20):
        widgets.wait_for(self.desktop, text, patience)

    def wait_for_sign_in_screen(self):
        """The one after it, which asks to sign in in the browser, has the button's text, too."""
        self.wait_for_text("메신저 코드로 등록")

    def let_go(self):
        """Of the answers that are held back."""
        self.organisation.faults = {}
        self.organisation.kel.push([], 0, {})

    def assert_nothing_is_left(self):
        wait_until(lambda: not self.backend.logins, "no token is good any more")
        self.assertEqual(self.backend.describe_devices("u1"), [])
        self.assertFalse(self.desktop.is_in_keyring("qz_remote.own_device.hostTokens"))

    def assert_files_hold_no_secret(self):
        secrets = [secret.encode() for secret in self.organisation.remote_control.secrets if len(secret) >= 8]
        for file in self.installation.home.rglob("*"):
            if file.is_file() and self.installation.program.parent not in file.parents:
                content = file.read_bytes()
                self.assertEqual([secret for secret in secrets if secret in content], [], file)

    def read_qr_code(self):
        """On the screen, as a phone does."""
        with tempfile.NamedTemporaryFile(suffix=".png") as picture:
            self.desktop.take_picture(picture.name)
            return subprocess.run(["zbarimg", "--quiet", "--raw", picture.name], stdout=subprocess.PIPE,
                                  stderr=subprocess.DEVNULL, text=True).stdout.strip()
