import json

from fixture import EndToEndTest
from processes import wait_until

ROOM = "이두리.*"  # the window's title begins with the name of the only other person in room r2
LINE = "#rooms [data-channel-code=r2]"
COVER = "덮개"


class Dragging(EndToEndTest):
    """A room leaves the main window by the mouse, goes to the other monitor and comes back."""

    def test_at_its_own_size(self):
        self.drag_out_and_back(scale=1)

    def test_where_everything_is_larger(self):
        self.drag_out_and_back(scale=1.5)

    def drag_out_and_back(self, scale):
        self.scale = scale
        self.start()
        window = self.drag_out()
        room = self.keep(self.messenger.page("/chat.html"))
        room.wait_for("document.hasFocus() && document.activeElement.id == 'chat-text'")
        self.desktop.run("xdotool", "type", "--delay", "50", "hello")
        room.wait_for("document.querySelector('#chat-text').value == 'hello'")

        place = self.desktop.place_of(window)
        self.close(window)
        wait_until(lambda: not self.desktop.visible_window(ROOM), "closed")
        self.tell("openWindow", type="chat", channelCode="r2")
        window = self.desktop.wait_for_window(ROOM)
        for now, before in zip(self.desktop.place_of(window), place):
            self.assertAlmostEqual(now, before, delta=1)  # where everything is larger, so are the steps of places

        self.tell("openUrl", url=self.organisation.web.address, key="cover", title=COVER)
        cover = self.desktop.wait_for_window(COVER)
        self.drop_on_main_window(window, beside=-60)
        self.assertEqual(self.desktop.wait_for_window(ROOM), window)
        self.close(cover)
        wait_until(lambda: not self.desktop.visible_window(COVER), "uncovered")
        self.drop_on_main_window(window)
        wait_until(lambda: not self.desktop.visible_window(ROOM), "back in the main window")
        self.page.wait_for("document.querySelector('#room:not([hidden]) #room-name').textContent == '이두리'")

    def start(self):
        size = f"{round(2400 * self.scale)}x{round(900 * self.scale)}"
        self.desktop = self.open_desktop(size=size, scale=self.scale, monitors=2)
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.page = self.keep(self.messenger.page())
        self.page.sign_in("hana")
        self.page.wait_for_view("main")
        self.main = self.desktop.wait_for_window("MorvaneTalk")

    def tell(self, action, **details):
        self.page.run(f"WindowsBridge.postMessage({json.dumps(json.dumps(details | {'action': action}))})")

    def close(self, window):
        self.desktop.click(window, round(-25 * self.scale), round(18 * self.scale))

    def move_mouse(self, right):
        self.desktop.run("xdotool", "mousemove_relative", "--", str(round(right * self.scale)), "0", "sleep", "0.05")

    def drag_out(self):
        """On to the other monitor. Returns the room's window."""
        self.page.wait_for(f"document.querySelector('{LINE}') != null")
        x, y = self.page.run(f"""(() => {{
            const box = document.querySelector('{LINE}').getBoundingClientRect();
            return [(box.x + box.width / 2) * devicePixelRatio, (box.y + box.height / 2) * devicePixelRatio];
        }})()""")
        self.desktop.run("xdotool", "mousemove", "--window", self.main, str(round(x)), str(round(y)), "mousedown", "1")
        try:
            for _ in range(20):
                self.move_mouse(20)
            window = self.desktop.wait_for_window(ROOM)
            left = self.desktop.place_of(window)[0]
            self.move_mouse(800)
            wait_until(lambda: self.desktop.place_of(window)[0] == left + 800 * self.scale, "follows the mouse")
        finally:
            self.desktop.run("xdotool", "mouseup", "1")
        return window

    def drop_on_main_window(self, window, beside=0):
        """With its middle on that of the main window, or this far beside it."""
        left, top, width, height = self.desktop.place_of(self.main)
        own_left, own_top, own_width, own_height = self.desktop.place_of(window)
        self.desktop.drag(window, round(100 * self.scale), round(18 * self.scale),
                          left + width // 2 + beside - own_left - own_width // 2,
                          top + height // 2 - own_top - own_height // 2)
