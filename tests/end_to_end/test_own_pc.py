"""One's own PC: one program waits there from the login on."""

import processes
from own_pc import OwnPcTest
from processes import wait_until


class Waiting(OwnPcTest):
    def test_begins_again_after_a_kill(self):
        """By its autostart entry, whose switch is on the screen."""
        remote = self.start_signed_in()
        self.press("로그인 시 자동 시작")
        entry = self.installation.home / ".config/autostart/qzremote.desktop"
        wait_until(entry.exists, "it will start with the session")
        remote.kill()
        self.forget_pc()
        self.addCleanup(self.installation.stop)
        processes.start(["gio", "launch", entry], env=self.installation.environment(self.desktop.environment)).wait()
        self.wait_for_pc()

    def test_needs_no_program_in_the_tray_when_nobody_is_signed_in(self):
        remote = self.start_remote("--in-tray", desktop=self.desktop)
        self.assertEqual(remote.process.wait(processes.be_patient(10)), 0)

    def test_is_left_to_one_program_at_a_time(self):
        first = self.start_signed_in()
        self.installation.variables["DISPLAY"] = self.open_desktop().environment["DISPLAY"]
        self.start_remote(desktop=self.desktop)
        self.wait_for_text("이 PC 의 다른 qz_remote 창에서 이미 대기 중이에요.")
        first.kill()
        self.forget_pc()
        self.wait_for_pc(40)
