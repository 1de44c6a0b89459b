"""GNOME on Wayland: its user says in GNOME's own question what may be seen and done, and ends that in GNOME, too."""

import widgets
from gnome import Gnome
from processes import wait_until
from shown_pc import ShownPcTest

QUESTION = "Remote desktop"
HINT = "이어서 뜨는 창에서"


class SharedGnome(ShownPcTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.gnome = cls.enterClassContext(Gnome(monitors=("1280x800", "800x600")))

    def open_desktop(self, **how):
        return self.gnome

    def ask(self):
        """The program, whose question GNOME asks now."""
        remote = self.start_remote("qzremote://guest", desktop=self.gnome)
        widgets.wait_for(self.gnome, HINT)
        widgets.press(self.gnome, "계속")
        self.gnome.wait_for_window(QUESTION)
        return remote

    def test_gives_no_number_before_the_yes(self):
        self.ask()
        self.assertIsNone(self.organisation.remote_control.guest_code)
        self.gnome.answer_sharing(False)
        widgets.wait_for(self.gnome, "화면 공유를 허용하지 않아서 끝냈어요.")
        widgets.press(self.gnome, "다시 접수하기")
        widgets.press(self.gnome, "계속")
        self.gnome.wait_for_window(QUESTION)
        widgets.press(self.gnome, "취소")
        wait_until(lambda: not self.gnome.visible_window(QUESTION), "the question has gone")
        self.assertIsNone(self.organisation.remote_control.guest_code)

    def test_ends_as_its_user_wants(self):
        self.addCleanup(self.gnome.unlock)
        for end in self.gnome.stop_sharing, self.gnome.lock, lambda: widgets.press(self.gnome, "거절"):
            remote = self.ask()
            self.gnome.answer_sharing(True)
            viewer = self.join()
            self.assertTrue(self.gnome.is_shared())
            end()
            wait_until(lambda: viewer.is_over, "he hears of it")
            widgets.wait_for(self.gnome, "원격지원을 종료했습니다.")
            self.gnome.unlock()
            wait_until(lambda: not self.gnome.is_shared(), "the sign has gone")
            remote.stop()
