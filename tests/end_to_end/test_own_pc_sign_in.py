"""How one's own PC becomes that: its user signs in, in whatever way."""

import widgets
from own_pc import SIGN_IN, OwnPcTest
from processes import be_patient, wait_until


class SigningIn(OwnPcTest):
    def test_works_in_every_way(self):
        self.start_remote("qzremote://own", desktop=self.desktop)
        for way in (self.use_browser, self.type_code, self.open_link, self.leave_code, self.scan_qr_code):
            with self.subTest(way.__name__):
                way()
                self.assertEqual(self.wait_for_pc().owner_id, "u1")
                self.press("로그아웃")
                self.wait_for_sign_in_screen()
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
        self.assertEqual(second.process.wait(be_patient(10)), 0)  # it has told the first one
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
