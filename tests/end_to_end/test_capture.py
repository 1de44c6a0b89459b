import base64
import json
import os
import subprocess

import processes
from fixture import EndToEndTest
from processes import wait_until
from trial.web import Answer, WebServer

# What is at these places of a picture, in rows.
READ_PIXELS = """async (file, left, top, width, height) => {
    const picture = await createImageBitmap(await (await fetch('data:image/png;base64,' + file)).blob());
    const canvas = new OffscreenCanvas(width ?? picture.width, height ?? picture.height).getContext('2d');
    canvas.drawImage(picture, -left, -top);
    return [canvas.canvas.width, canvas.canvas.height,
            canvas.getImageData(0, 0, canvas.canvas.width, canvas.canvas.height).data.join()].join();
}"""

SHOW = """(address) => new Promise((settle) => {
    const picture = new Image();
    picture.onload = () => settle('shown');
    picture.onerror = () => settle('refused');
    picture.src = address;
})"""


class Capture(EndToEndTest):
    """A page has the user pick a part of the screen, and shows it."""

    def start(self, scale=1):
        self.desktop = self.open_desktop(monitors=2, scale=scale)
        self.desktop.run("xsetroot", "-mod", "7", "13")
        self.restart()
        self.page.sign_in("hana")
        self.page.wait_for_view("main")

    def restart(self):
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.page = self.keep(self.messenger.page())

    def begin(self, page=None):
        """From here on the whole screen waits for the user."""
        (page or self.page).run("""
            window.outcome = null;
            window._captureAreaResolve = (answer) => { window.outcome = answer; };
            WindowsBridge.postMessage('{"action":"captureArea","requestId":7}');""")
        wait_until(self.is_dimmed, "both monitors are dimmed, and one has the keyboard")

    def is_dimmed(self):
        monitors = {window for window in self.desktop.visible_windows_of("Morvane-Talk")
                    if self.desktop.place_of(window)[3] == 1200}
        return len(monitors) == 2 and self.desktop.run("xdotool", "getwindowfocus") in monitors

    def capture(self, page=None):
        self.begin(page)
        self.desktop.sweep(1700, 100, 1837, 211)
        return (page or self.page).wait_for("window.outcome")["capture"]

    def files(self):
        return list((self.installation.home / ".config/MorvaneTalk/temp/capture").glob("*"))

    def wait_until_deleted(self):
        wait_until(lambda: not self.files(), "the picture's file is gone")

    def test_gives_the_pixels_of_the_second_monitor(self):
        for scale in (1, 1.5):
            with self.subTest(scale=scale):
                self.start(scale)
                screen = self.folder / "screen.png"
                self.desktop.take_picture(screen)
                capture = self.capture()
                self.assertEqual([capture[name] for name in ("width", "height", "scale")], [137, 111, scale])
                (file,) = self.files()
                taken, expected = (
                    self.page.run(f"({READ_PIXELS})({json.dumps(base64.b64encode(picture.read_bytes()).decode())}, {place})")
                    for picture, place in ((file, "0, 0"), (screen, "1700, 100, 137, 111")))
                self.assertEqual(taken, expected)
                self.page.wait_for("document.hasFocus()")
                self.assertEqual(self.messenger.stop(), 0)
                self.assertEqual(self.files(), [])

    def test_ends_when_the_user_turns_to_something_else(self):
        self.start()

        def open_other_program():
            other = processes.start(["xev"], stdout=subprocess.DEVNULL, env=os.environ | self.desktop.environment)
            self.addCleanup(processes.stop, other)

        for how, end in {
            "Esc": lambda: self.desktop.run("xdotool", "key", "Escape"),
            "right click": lambda: self.desktop.run("xdotool", "mousemove", "1200", "300", "click", "3"),
            "another program": open_other_program,
            "a monitor less": lambda: self.desktop.run("xrandr", "--delmonitor", "right"),
        }.items():
            with self.subTest(how):
                self.begin()
                end()
                self.assertEqual(self.page.wait_for("window.outcome"),
                                 {"requestId": 7, "errorCode": 0, "canceled": True, "cancelReason": "user"})

    def test_shows_a_picture_to_the_page_that_took_it_and_to_no_other(self):
        outside = WebServer(self.organisation.authority)
        self.addCleanup(outside.close)
        self.start()
        address = self.capture()["previewUrl"]
        show = f"({SHOW})({json.dumps(address)})"
        self.assertEqual(self.page.run(show), "shown")

        outside.serve("/page", lambda _: Answer(
            200, f"<script>{show}.then((outcome) => parent.postMessage(outcome, '*'))</script>".encode(), "text/html"))
        self.assertEqual(self.page.run(f"""new Promise((settle) => {{
            addEventListener('message', ({{ data, origin }}) => origin == '{outside.address}' && settle(data));
            document.body.append(Object.assign(document.createElement('iframe'), {{ src: '{outside.address}/page' }}));
        }})"""), "refused")

        self.page.run("WindowsBridge.postMessage('{\"action\":\"openWindow\",\"type\":\"chat\",\"channelCode\":\"r2\"}')")
        room = self.keep(self.messenger.page("/chat.html"))
        room.wait_for("document.hasFocus()")
        self.assertEqual(room.run(show), "refused")

    def test_leaves_no_file_behind(self):
        self.start()
        capture = self.capture()
        self.page.answer("releaseCaptureTemp", captureId=capture["captureId"])
        self.wait_until_deleted()

        self.capture()
        self.page.click("#sign-out")
        self.page.wait_for_view("sign-in")
        self.wait_until_deleted()

        self.page.sign_in("hana")
        self.page.wait_for_view("main")
        self.capture()
        self.messenger.kill()
        self.assertEqual(len(self.files()), 1)
        self.restart()
        self.wait_until_deleted()
