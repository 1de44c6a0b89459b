"""The window of remote control, on the desktops that people have."""

from desktop import Desktop
from processes import wait_until
from remote_fixture import RemoteControlTest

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

    @staticmethod
    def get_work_area(desktop):
        return [int(number) for number in desktop.run("xprop", "-root", "_NET_WORKAREA").split("=")[1].split(",")]
