"""Signing out of one's own PC and ending its program, whatever goes on there."""

import threading
import time

from own_pc import SIGN_IN, WAITING_ROOM, OwnPcTest
from processes import be_patient, wait_until
from remote_fixture import WINDOW


class Leaving(OwnPcTest):
    def test_leaves_nothing_whatever_goes_on(self):
        self.start_remote("qzremote://own", desktop=self.desktop)
        for path, way, leave in ((f"{SIGN_IN}login/token", self.use_browser, "취소"),
                                 (f"{WAITING_ROOM}register", self.leave_code, "로그아웃"),
                                 (f"{SIGN_IN}token/refresh", self.leave_code, "로그아웃")):
            with self.subTest(path):
                self.organisation.faults = {"own devices": {"life": 61, "hold": 1}, "rest": {path: "after push"}}
                way()
                self.wait_for_heard(f"held back POST {path}")
                self.press(leave)
                self.wait_for_sign_in_screen()
                self.let_go()
                self.assert_nothing_is_left()
                self.organisation.heard.clear()
                time.sleep(1)  # nothing tells that nothing more will be asked
                self.assertEqual(list(self.organisation.heard), [])

    def test_takes_no_login_along_when_it_comes_too_late(self):
        remote = self.start_remote("qzremote://own", desktop=self.desktop)
        self.end_during(remote, f"{SIGN_IN}pair/redeem")
        self.assert_nothing_is_left()

    def test_keeps_the_login_that_is_being_renewed(self):
        remote = self.start_remote("qzremote://own", desktop=self.desktop)
        self.end_during(remote, f"{SIGN_IN}token/refresh")
        self.forget_pc()
        self.start_remote(desktop=self.desktop)
        self.wait_for_pc()

    def test_takes_no_time_when_there_is_nothing_to_finish(self):
        """By the tray, while the window is open: closing that wouldn't end the program."""
        remote = self.start_signed_in()
        icon, = self.desktop.visible_windows_of("qz_remote") - {self.desktop.visible_window(WINDOW)}
        self.desktop.click(icon, 5, 5, button=3)
        wait_until(lambda: len(self.desktop.visible_windows_of("qz_remote")) == 3, "the menu is open")
        self.desktop.run("xdotool", "key", "Up", "Return")  # "종료" is the last line
        self.assertEqual(remote.process.wait(be_patient(2)), 0)

    def end_during(self, remote, path):
        """The program, which signs in and waits, while the answer to this request is on its way."""
        self.organisation.faults = {"own devices": {"life": 61, "hold": 1}, "rest": {path: "after push"}}
        self.leave_code()
        self.wait_for_heard(f"held back POST {path}")
        threading.Timer(1, self.let_go).start()
        self.assertEqual(remote.stop(), 0)
