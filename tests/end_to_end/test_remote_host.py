"""What is shown of this PC, and when: to somebody who has learned a number from its user, or by a link."""

import os
import time

import widgets
from hands import LocalHands
from processes import wait_until
from shown_pc import ShownPcTest
from trial.remote_control import HOST, VIEWER


class ShownPc(ShownPcTest):
    def place_of_pointer(self):
        return self.desktop.run("xdotool", "getmouselocation")

    def test_shows_and_does_nothing_before_the_yes(self):
        """Also to somebody whose web page has opened a link with his own number, whatever the backend says of that."""
        for x, asks_guests in (100, True), (110, False), (120, None):
            with self.subTest(asks_guests=asks_guests):
                self.organisation.remote_control.asks_guests = asks_guests
                secrets = self.organisation.remote_control.found("u1")
                remote = self.start_remote(f"qzremote://guest?code={secrets['code']}", desktop=self.desktop)
                viewer = self.look(secrets[VIEWER])
                place = self.place_of_pointer()
                viewer.click((x, 100))
                viewer.type("가")
                viewer.copy("몰래")
                time.sleep(0.5)  # nothing tells that nothing will come
                self.assertEqual((viewer.pictures, self.place_of_pointer()), (0, place))
                self.assertEqual(self.desktop.run("xclip", "-selection", "clipboard", "-o"), "")

                self.let_in(viewer)
                viewer.click((x, 100))
                wait_until(lambda: self.place_of_pointer().startswith(f"x:{x} y:100"), "the pointer follows")
                remote.stop()

    def test_is_shown_to_whoever_has_read_out_a_number(self):
        secrets = self.organisation.remote_control.found("u1")
        code = secrets["code"]
        self.start_remote(f"qzremote://guest?code={(int(code) + 1) % 10**6:06}", desktop=self.desktop)
        widgets.wait_for(self.desktop, "접속 코드가 맞지 않거나")
        self.desktop.run("xdotool", "key", "ctrl+a")
        for digit in code:  # which takes longer than the program stays open by itself
            self.desktop.run("xdotool", "key", digit, "sleep", "2.8")
        widgets.press(self.desktop, "연결하기")
        self.let_in(self.look(secrets[VIEWER]))

    def test_is_never_shown_but_for_the_chosen_display(self):
        self.start_program("file_window")
        film = self.desktop.wait_for_window("Files")
        def play():
            for x in range(1000, 1600, 30):
                self.desktop.run("xdotool", "windowmove", film, str(x), "300")

        secrets = self.organisation.remote_control.found("u1", "u2")
        self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=self.desktop)
        viewer = self.look(secrets[VIEWER])
        play()
        self.assertEqual(viewer.pictures, 0)
        for button in "모니터 2", "공유 시작":  # one of the two that are checked stays
            widgets.press(self.desktop, button)
        wait_until(lambda: viewer.pictures, "the picture is there")
        self.desktop.run("xrandr", "--delmonitor", "left")
        play()
        wait_until(lambda: viewer.is_over, "it has ended")
        self.assertEqual(viewer.get_picture_size(), (960, 1200))
        self.assertLess(max(map(sum, viewer.colours_at(*((x, 400) for x in range(0, 960, 50))))), 50)

    def test_offers_no_window_that_cannot_be_shown(self):
        """Only live video can."""
        self.start_program("file_window")
        self.desktop.wait_for_window("Files")
        secrets = self.organisation.remote_control.found("u1", "u2")
        self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=self.desktop)
        widgets.wait_for(self.desktop, "모니터 2")
        wait_until(lambda: not any("Files" in text for text in widgets.read(self.desktop)), "the window isn't offered")

    def test_leaves_it_to_its_user_what_is_allowed(self):
        """Whoever sees this PC reaches all programs but the one that asks about him."""
        secrets = self.organisation.remote_control.found("u1", "u2")
        self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=self.desktop)
        viewer = self.look(secrets[VIEWER])
        for button in "모니터 2", "공유 시작":
            widgets.press(self.desktop, button)
        wait_until(lambda: viewer.pictures, "the picture is there")
        viewer.click(self.middle_of("공유 대상 변경"))
        time.sleep(1)  # nothing tells that nothing will come
        self.assertNotIn("이 대상으로 변경", widgets.read(self.desktop))

        widgets.press(self.desktop, "공유 대상 변경")
        self.desktop.run("xdotool", "windowactivate", "--sync", self.desktop.wait_for_window("QZ Remote — 공유 중.*"))
        before = widgets.read(self.desktop)
        viewer.press("Tab")
        viewer.press("Enter")
        viewer.type("\t \n")
        viewer.click(self.middle_of("취소"))
        time.sleep(1)
        self.assertEqual(widgets.read(self.desktop), before)

    def test_hears_no_key_that_was_pressed_elsewhere(self):
        """A held one repeats itself in whatever window gets the keyboard next."""
        code = self.organisation.remote_control.found("u1")["code"]
        wrong = f"{(int(code) + 1) % 10**6:06}"
        self.start_remote(f"qzremote://guest?code={wrong}", desktop=self.desktop)
        widgets.wait_for(self.desktop, "접속 코드가 맞지 않거나")
        question = self.desktop.active_window()
        self.start_program("file_window")
        other = self.desktop.wait_for_window("Files")
        self.desktop.run("xdotool", "windowactivate", "--sync", other)
        hands = LocalHands(f"{os.environ['MORVANE_BUILD']}/bin/controlled_input",
                           self.installation.environment(self.desktop.environment), (1920, 1200))
        self.addCleanup(hands.close)
        hands.hold("1")
        self.desktop.run("xdotool", "sleep", "1", "windowactivate", "--sync", question, "sleep", "0.5")
        hands.do(hands.key("1", False))
        self.desktop.run("xdotool", "key", "ctrl+a", "ctrl+c", "sleep", "0.2")
        self.assertEqual(self.desktop.run("xclip", "-selection", "clipboard", "-o").replace("-", ""), wrong)

    def middle_of(self, text):
        left, top, width, height = widgets.wait_for(self.desktop, text)
        return left + width // 2, top + height // 2

    def test_is_shown_again_whenever_the_line_breaks(self):
        _, viewer = self.show()
        for red in range(0, 250, 25):
            self.organisation.relay.drop()
            self.desktop.run("xsetroot", "-solid", f"#{red:02x}8000")
            wait_until(lambda: abs(viewer.colours_at((1900, 20))[0][0] - red) < 8, "the picture is back")
