"""The window of remote control, on the desktops that people have."""

import widgets
from desktop import Desktop
from processes import wait_until
from remote_fixture import RemoteControlTest
from remote_viewer import RemoteViewer
from trial.remote_control import HOST, VIEWER

CARD = "QZ Remote — 호스트"
INSET = 16


class Card(RemoteControlTest):
    def test_stands_in_the_corner_of_the_display_with_the_pointer(self):
        for monitors, scale, pointer in (1, 1, 100), (2, 1, 100), (2, 1.5, 1800):
            with self.subTest(monitors=monitors, scale=scale), Desktop("2400x1200", monitors=monitors, scale=scale) as desktop:
                desktop.run("xdotool", "mousemove", str(pointer), "300")
                remote = self.start_remote("qzremote://host?nonce=spent", desktop=desktop)
                card = desktop.wait_for_window(CARD)
                right, bottom = 1200 if monitors == 2 and pointer < 1200 else 2400, self.get_work_area(desktop)[3]
                def gaps():
                    left, top, width, height = desktop.place_of(card)
                    return right - left - width, bottom - top - height
                wait_until(lambda: gaps() == (INSET * scale, INSET * scale), "it stands in its corner")
                remote.stop()

    def test_leaves_those_of_other_sessions_in_sight(self):
        desktop = self.open_desktop()
        for count in 1, 2, 3:
            self.start_remote("qzremote://host?nonce=spent", desktop=desktop)
            wait_until(lambda: len(desktop.visible_window(CARD).split()) == count, "there is one more")
        def is_each_seen():
            places = sorted(desktop.place_of(card) for card in desktop.visible_window(CARD).split())
            return all(top + height < next_top for (_, top, _, height), (_, next_top, _, _) in zip(places, places[1:]))
        wait_until(is_each_seen, "each stands above the one before", 5)

    def test_grows_with_a_question_and_can_be_dragged(self):
        desktop = self.open_desktop()
        secrets = self.organisation.remote_control.found("u1", "u2")
        self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=desktop)
        widgets.press(desktop, "공유 시작")
        viewer = RemoteViewer(self.organisation, secrets[VIEWER])
        self.addCleanup(viewer.close)
        wait_until(lambda: viewer.pictures, "the picture is there")

        card = desktop.wait_for_window(CARD)
        left, top, width, height = self.drag(desktop, card, -200, -300)
        viewer.offer_files({"메모.txt": b"14:00"})
        corner = left + width, top + height
        for button, size in ("거부", (400, 168)), ("공유 대상 변경", (360, 132)):  # which then has a line about the files
            wait_until(lambda: desktop.place_of(card) == (corner[0] - size[0], corner[1] - size[1], *size),
                       f"it has grown away from its corner, with “{button}”")
            widgets.press(desktop, button)

    def test_follows_the_mouse_only_while_it_is_held(self):
        desktop = self.open_desktop()
        self.start_remote("qzremote://host?nonce=spent", desktop=desktop)
        card = desktop.wait_for_window(CARD)
        left, top, _, _ = place = desktop.place_of(card)
        desktop.run("xdotool", "mousemove", str(left + 120), str(top + 40), "click", "1",
                    "sleep", "0.2", "mousemove", "300", "300", "sleep", "0.3")
        self.assertEqual(desktop.place_of(card), place)
        self.drag(desktop, card, -200, -100)

    def test_comes_back_when_its_monitor_is_gone(self):
        desktop = self.open_desktop(monitors=2)
        self.start_remote("qzremote://host?nonce=spent", desktop=desktop)
        card = desktop.wait_for_window(CARD)
        self.assertGreater(desktop.place_of(card)[0], 960)
        desktop.run("xrandr", "--delmonitor", "right")
        def is_seen():
            left, _, width, _ = desktop.place_of(card)
            return left + width <= 960
        wait_until(is_seen, "it stands on the other one", 5)

    @staticmethod
    def drag(desktop, card, right, down):
        """Returns its new place, where a busy desktop moves it only after the mouse has let go."""
        left, top, width, height = desktop.place_of(card)
        place = left + right, top + down, width, height
        desktop.drag(card, 120, 20, right, down)
        wait_until(lambda: desktop.place_of(card) == place, "it has followed the mouse")
        return place

    @staticmethod
    def get_work_area(desktop):
        return [int(number) for number in desktop.run("xprop", "-root", "_NET_WORKAREA").split("=")[1].split(",")]
