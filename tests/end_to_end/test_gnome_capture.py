import base64
import json
import time

from fixture import EndToEndTest
from gnome import Gnome
from processes import wait_until
from test_capture import READ_PIXELS

CANCELLED = {"requestId": 7, "errorCode": 0, "canceled": True, "cancelReason": "user"}

# GNOME stands still for a second after each picture. So it hears late of the windows that are shown next.
BE_BUSY_AFTER_PICTURES = """{
    const service = Main.shellDBusService._screenshotService, take = service.ScreenshotAsync;
    service.ScreenshotAsync = async (...call) => {
        await take.apply(service, call);
        imports.gi.GLib.usleep(1000000);
    };
    null }"""


class CaptureInGnome(EndToEndTest):
    """A page has the user pick a part of the screen, which programs on Wayland don't see."""

    def setUp(self):
        super().setUp()
        self.desktop = self.keep(Gnome(["1600x900", "1280x1024"]))
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.page = self.keep(self.messenger.page())
        self.page.sign_in("hana")
        self.page.wait_for_view("main")

    def begin(self):
        self.page.run("""
            window.outcome = null;
            window._captureAreaResolve = (answer) => { window.outcome = answer; };
            WindowsBridge.postMessage('{"action":"captureArea","requestId":7}');""")

    def wait_until_dimmed(self):
        """The places are, and the messenger has the keyboard there. A picture that is taken makes them white for a moment."""
        wait_until(lambda: self.desktop.evaluate("global.display.focus_window?.title") == "Morvane-Talk" and
                   all(sum(now) < sum(before) for now, before in zip(self.desktop.colours_at(*self.places), self.colours)),
                   "they are")

    def read_colour(self, file, x, y):
        picture = json.dumps(base64.b64encode(file.read_bytes()).decode())
        return tuple(map(int, self.page.run(f"({READ_PIXELS})({picture}, {x}, {y}, 1, 1)").split(",")[2:5]))

    def test_shows_other_programs_to_whom_the_user_allows_it_and_leaves_no_picture_behind(self):
        self.desktop.start("gnome-text-editor")
        editor = self.desktop.wait_for_window(".*Text Editor")
        self.desktop.move_window(editor, 1700, 200)
        self.places = (1650, 400), (1750, 400)  # beside it, and in it
        wait_until(lambda: len(set(self.desktop.colours_at(*self.places))) == 2, "it is seen there")
        self.colours = self.desktop.colours_at(*self.places)

        self.begin()
        self.desktop.answer_picture(False)
        self.assertEqual(self.page.wait_for("window.outcome")["reason"], "blocked_desktop")
        self.page.click_when_there("#rooms [data-channel-code=r1]")
        self.page.click_when_there("#capture-area")  # GNOME doesn't ask again
        self.page.wait_for("document.querySelector('#send-error').innerText.includes('허용되지 않았습니다')")

        self.desktop.forget_picture()
        self.begin()
        self.desktop.answer_picture(True)
        self.wait_until_dimmed()
        self.desktop.sweep(1600, 300, 1837, 511)
        capture = self.page.wait_for("window.outcome")["capture"]
        self.assertEqual([capture[name] for name in ("width", "height", "scale")], [237, 211, 1])
        (file,) = self.installation.home.glob(".config/MorvaneTalk/temp/capture/*")
        self.assertEqual([self.read_colour(file, x - 1600, y - 300) for x, y in self.places], self.colours)

        self.desktop.evaluate(BE_BUSY_AFTER_PICTURES)
        self.begin()
        self.wait_until_dimmed()
        self.desktop.press("Escape")
        self.assertEqual(self.page.wait_for("window.outcome"), CANCELLED)
        self.assertEqual(list(self.desktop.home.rglob("*.png")), [])

    def test_leaves_nothing_behind_when_the_program_ends(self):
        self.begin()
        self.desktop.answer_picture(True)
        self.messenger.stop()
        time.sleep(2)  # nothing tells that nothing will come
        self.assertEqual(list(self.desktop.home.rglob("*.png")), [])

    def test_fails_where_nobody_can_ask_the_user(self):
        self.desktop.lose_portal()
        self.begin()
        self.assertEqual(self.page.wait_for("window.outcome")["reason"], "failed")
