"""Remote control for whoever has too old a version."""

import widgets
from processes import be_patient, wait_until
from remote_fixture import WINDOW, RemoteControlTest


class NewVersion(RemoteControlTest):
    def test_is_there_after_one_click(self):
        self.assert_one_click_brings_it("qzremote://guest")

    def test_is_there_for_whoever_helps(self):
        self.assert_one_click_brings_it(self.make_link())

    def assert_one_click_brings_it(self, link):
        self.installation.accept_updates()
        self.installation.publish_next_setup()
        desktop = self.open_desktop()
        remote = self.start_remote(link, desktop=desktop, fault={"remote control": "old version"})
        self.addCleanup(self.installation.stop)
        widgets.press(desktop, "새 버전 설치")
        self.assertEqual(remote.process.wait(be_patient(60)), 0)
        wait_until(lambda: desktop.visible_window(WINDOW), "it is back")
        self.assertEqual(self.installation.program.with_name("version").read_text(), "1.1.0")
