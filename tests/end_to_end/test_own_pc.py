"""One's own PC: it waits from the login on, and opens to its owner only."""

import threading
import time

import processes
import widgets
from live_viewer import IS_SHOWN, LiveViewer
from own_pc import SIGN_IN, WAITING_ROOM, OwnPcTest
from processes import wait_until
from remote_fixture import WINDOW


class SigningIn(OwnPcTest):
    def test_works_in_every_way(self):
        self.start_remote("qzremote://own", desktop=self.desktop)
        for way in (self.use_browser, self.type_code, self.open_link, self.leave_code, self.scan_qr_code):
            with self.subTest(way.__name__):
                way()
                self.assertEqual(self.wait_for_pc().owner_id, "u1")
                self.press("로그아웃")
                self.wait_for_text("SsoQZ 로그인")
                self.assert_nothing_is_left()

    def test_fails_with_a_word_why(self):
        self.start_remote("qzremote://own", desktop=self.desktop)
        for faults, way, text in (
                ({"own devices": {"browser": "forbidden"}}, self.use_browser, "이 계정은 내 기기 원격을 쓸 수 없어요"),
                ({"rest": {SIGN_IN: "page 200"}}, self.use_browser, "서버가 잠시 로그인을 처리하지 못했어요."),
                ({"rest": {SIGN_IN: "400 revoked"}}, self.type_code, "코드를 발급한 계정의 로그인이 모두 해제돼"),
                ({"rest": {SIGN_IN: "409 qr_off"}}, lambda: self.press("QR 로 등록"), "이 서버는 QR 등록이 꺼져 있어요.")):
            with self.subTest(text):
                self.organisation.faults = faults
                way()
                self.wait_for_text(text)

    def type_code(self):
        left, top, width, height = widgets.wait_for(self.desktop, "코드 8자리")
        code = self.backend.make_code("u1")
        self.desktop.run("xdotool", "mousemove", str(left + width // 2), str(top + height // 2), "click", "1",
                         "type", f"{code[:4].lower()}-{code[4:]} ")
        self.desktop.run("xdotool", "key", "Return")

    def open_link(self):
        second = self.start_remote(f"qzremote://own?code={self.backend.make_code('u1')}", desktop=self.desktop)
        self.assertEqual(second.process.wait(10), 0)  # it has told the first one
        self.press("등록")

    def scan_qr_code(self):
        self.press("QR 로 등록")
        address = wait_until(self.read_qr_code, "there is a QR code")
        self.backend.scan(address)
        self.wait_for_text("승인을 기다리는 중")
        self.backend.approve(address, "u1")


class Question(OwnPcTest):
    """A web page has opened a link with a colleague's code."""

    def test_names_the_colleague_and_any_way_out_of_it_means_no(self):
        for leave in (lambda _: self.press("취소"),
                      lambda _: self.desktop.run("xdotool", "key", "alt+F4"),
                      lambda remote: self.assertEqual(remote.stop(), 0)):
            remote = self.start_remote(f"qzremote://own?code={self.backend.make_code('u2')}", desktop=self.desktop)
            self.wait_for_text(f"이 PC 를 이두리({self.organisation.web.address}) 계정의 내 기기로 등록할까요?")
            leave(remote)
            self.assert_nothing_is_left()
            self.assertEqual(self.backend.devices, {})
            remote.stop()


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

    def test_begins_as_soon_as_somebody_opens_the_keyring(self):
        self.start_signed_in().stop()
        self.forget_pc()
        self.desktop.lock_keyring()
        self.start_remote(desktop=self.desktop)
        self.desktop.answer_keyring("Escape")
        self.wait_for_text("SsoQZ 로그인")
        self.desktop.unlock_keyring()
        self.wait_for_pc(40)

    def test_is_left_to_one_program_at_a_time(self):
        first = self.start_signed_in()
        self.installation.variables["DISPLAY"] = self.open_desktop().environment["DISPLAY"]
        self.start_remote(desktop=self.desktop)
        self.wait_for_text("이 PC 의 다른 qz_remote 창에서 이미 대기 중이에요.")
        first.kill()
        self.forget_pc()
        self.wait_for_pc(40)

    def test_goes_on_after_each_session(self):
        self.start_signed_in()
        for _ in range(8):
            self.look(LiveViewer.leave, "상대방이 원격지원을 종료했습니다.")
        self.organisation.faults = {"own devices": {"nonce": "used"}}
        self.backend.connect(self.wait_for_pc())
        self.wait_for_text("세션 인증 실패")
        self.organisation.faults = {}
        self.look(LiveViewer.vanish, "화면을 더 보낼 수 없어서 연결을 끝냈어요.")
        self.wait_for_pc()

    def look(self, leave, reason):
        """Until the viewer leaves in this way, for which the PC then gives this reason."""
        with LiveViewer(self.folder, self.organisation, self.backend.connect(self.wait_for_pc())) as viewer:
            viewer.page.wait_for(IS_SHOWN)
            leave(viewer)
            self.wait_for_text(reason, 60)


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
                self.wait_for_text("SsoQZ 로그인")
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
        self.assertEqual(remote.process.wait(2), 0)

    def end_during(self, remote, path):
        """The program, which signs in and waits, while the answer to this request is on its way."""
        self.organisation.faults = {"own devices": {"life": 61, "hold": 1}, "rest": {path: "after push"}}
        self.leave_code()
        self.wait_for_heard(f"held back POST {path}")
        threading.Timer(1, self.let_go).start()
        self.assertEqual(remote.stop(), 0)
