"""GNOME on Wayland: its user says in GNOME's own question what may be seen and done, and ends that in GNOME, too."""

import re
import time

import widgets
from gnome import Gnome
from processes import wait_until
from remote_viewer import RemoteViewer
from shown_pc import ShownPcTest
from trial.remote_control import HOST, VIEWER

QUESTION = "Remote desktop"
HINT = "이어서 뜨는 창에서"


class SharedGnome(ShownPcTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.gnome = cls.enterClassContext(Gnome(monitors=("1280x800", "1024x800")))

    def open_desktop(self, **how):
        return self.gnome

    def ask(self):
        """The program, whose question GNOME asks now."""
        remote = self.start_remote("qzremote://guest", desktop=self.gnome)
        widgets.wait_for(self.gnome, HINT)
        widgets.press(self.gnome, "계속")
        self.gnome.wait_for_window(QUESTION)
        return remote

    def share(self, **how):
        """The program, and who sees this PC now."""
        remote = self.ask()
        self.gnome.answer_sharing(True, **how)
        viewer = self.join()
        self.let_in(viewer)
        return remote, viewer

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

    def test_ends_whoever_wants_it(self):
        ends = {"the sign": (self.gnome.stop_sharing, "원격지원을 종료했습니다."),
                "the lock": (self.gnome.lock, "원격지원을 종료했습니다."),
                "the portal's crash": (lambda: self.gnome.kill("org.freedesktop.portal.Desktop"), "원격지원을 종료했습니다."),
                "the crash of GNOME's part": (lambda: self.gnome.kill("org.freedesktop.impl.portal.desktop.gnome"),
                                              "원격지원을 종료했습니다."),
                "our button": (lambda: widgets.press(self.gnome, "공유 중단"), "원격지원을 종료했습니다."),
                "the viewer": (lambda: viewer.end(), "상대방이 원격지원을 종료했습니다.")}
        self.addCleanup(self.gnome.unlock)
        for name, (end, text) in ends.items():
            with self.subTest(name):
                remote, viewer = self.share()
                self.assertTrue(self.gnome.is_shared())
                end()
                wait_until(lambda: viewer.is_over, "he hears of it")
                widgets.wait_for(self.gnome, text)
                self.gnome.unlock()
                wait_until(lambda: not self.gnome.is_shared(), "the sign has gone")
                remote.stop()
        remote, _ = self.share()
        remote.stop()
        wait_until(lambda: not self.gnome.is_shared(), "the sign goes with the program")

    def test_is_only_looked_at_when_its_user_allows_no_more(self):
        _, viewer = self.share(control=False)
        widgets.wait_for(self.gnome, "상대방은 화면만 볼 수 있어요.")
        place = self.gnome.evaluate("global.get_pointer()")
        viewer.click((100, 100))
        time.sleep(1)  # nothing tells that nothing will come
        self.assertEqual(self.gnome.evaluate("global.get_pointer()"), place)

    def test_shows_no_monitor_that_has_gone(self):
        _, viewer = self.share()
        wait_until(lambda: viewer.get_picture_size() == (1280, 800), "he sees the first one")
        viewer.choose_display(1)
        wait_until(lambda: viewer.get_picture_size() == (1024, 800), "he sees the second one")
        self.addCleanup(self.use_monitors, ("Meta-0", "1280x800@60.000", 0), ("Meta-1", "1024x800@60.000", 1280))
        self.use_monitors(("Meta-0", "1280x800@60.000", 0))
        wait_until(lambda: viewer.get_picture_size() == (1280, 800), "he sees the first one again")
        viewer.choose_display(1)
        wait_until(lambda: viewer.scope.get("errorCode"), "it is refused")

    def use_monitors(self, *monitors):
        """Only these, each at so many pixels from the left."""
        def ask(method, *arguments):
            return self.gnome.run("gdbus", "call", "--session", "--dest", "org.gnome.Mutter.DisplayConfig", "--object-path",
                                  "/org/gnome/Mutter/DisplayConfig", "--method", f"org.gnome.Mutter.DisplayConfig.{method}",
                                  *arguments)
        state = re.match(r"\(uint32 (\d+)", ask("GetCurrentState")).group(1)
        wanted = [f"({left}, 0, 1.0, 0, {'false' if left else 'true'}, [('{name}', '{mode}', {{}})])" for name, mode, left in monitors]
        self.assertEqual(ask("ApplyMonitorsConfig", state, "1", f"[{', '.join(wanted)}]", "{}"), "()")

    def test_tells_who_waits_after_a_link_that_its_user_refuses(self):
        for refuse, text in ((lambda: self.gnome.answer_sharing(False), "화면 공유를 허용하지 않아서 끝냈어요."),
                             (lambda: widgets.press(self.gnome, "세션 중단"), "원격지원을 종료했습니다.")):
            with self.subTest(text):
                secrets = self.organisation.remote_control.found("u1", "u2")
                viewer = RemoteViewer(self.organisation, secrets[VIEWER])
                self.addCleanup(viewer.close)
                remote = self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=self.gnome)
                self.gnome.wait_for_window(QUESTION)
                widgets.wait_for(self.gnome, HINT)
                self.assertFalse(viewer.is_over)
                refuse()
                wait_until(lambda: viewer.is_over, "he hears of it")
                widgets.wait_for(self.gnome, text)
                wait_until(lambda: not self.gnome.visible_window(QUESTION), "the question has gone")
                remote.stop()

    def test_is_asked_once_after_a_link(self):
        """Its user can then choose among what he has allowed. Nobody could keep a viewer's keys inside one window."""
        self.start_program("file_window")
        self.gnome.wait_for_window("Files")
        secrets = self.organisation.remote_control.found("u1", "u2")
        self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=self.gnome)
        widgets.wait_for(self.gnome, HINT)
        self.assertNotIn("공유 대상 변경", widgets.read(self.gnome))
        self.gnome.answer_sharing(True)
        widgets.press(self.gnome, "공유 대상 변경")
        widgets.wait_for(self.gnome, "모니터 2")
        self.assertFalse([text for text in widgets.read(self.gnome) if "Files" in text])
        widgets.press(self.gnome, "취소")

        viewer = self.look(secrets[VIEWER])
        wait_until(lambda: viewer.pictures, "the picture is there")
        self.assertEqual(viewer.get_picture_size(), (1280, 800))
        for button in "공유 대상 변경", "모니터 1", "이 대상으로 변경":  # one of the two that are checked stays
            widgets.press(self.gnome, button)
        wait_until(lambda: viewer.get_picture_size() == (1024, 800), "the other monitor is shown")


class GnomeWithoutPortal(ShownPcTest):
    def open_desktop(self, **how):
        return self.keep(Gnome())

    def test_says_that_it_cannot_be_shown(self):
        for missing in "org.freedesktop.impl.portal.desktop.gnome", "org.freedesktop.portal.Desktop":
            with self.subTest(missing):
                self.desktop.lose_portal(missing)
                remote = self.start_remote("qzremote://guest", desktop=self.desktop)
                widgets.press(self.desktop, "계속")
                widgets.wait_for(self.desktop, "이 데스크톱의 화면은 보여 줄 수 없어요.")
                remote.stop()
