import json
import os
import signal
import time

from fixture import EndToEndTest
from processes import command_line_of, processes_of, wait_until

NAMES = {"r4": "품질 개선", "r3": "고객 지원"}  # of two rooms, and of the windows with them
SETTING = "quorvel.win.webviewSuspendOnClose"


class SuspendedPopups(EndToEndTest):
    """The server wants closed windows to be kept for the next room."""

    def setUp(self):
        super().setUp()
        self.organisation.settings[SETTING] = "true"
        self.desktop = self.open_desktop()
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.page = self.keep(self.messenger.page())
        self.page.sign_in("hana")
        self.page.wait_for("document.querySelector('#rooms .room') != null")
        self.main_renderers = self.renderers()

    def renderers(self):
        """The processes that draw pages."""
        return {process for process in processes_of(self.messenger.process.pid)
                if b"--type=renderer" in command_line_of(process)}

    def ask_for(self, room):
        request = {"action": "openWindow", "type": "chat", "channelCode": room, "displayName": NAMES[room]}
        self.page.run(f"WindowsBridge.postMessage({json.dumps(json.dumps(request))})")

    def open_room(self, room):
        """Its page, once it shows this room and its window is the only one."""
        self.ask_for(room)
        self.desktop.wait_for_window(NAMES[room])
        self.assertEqual([other for other in NAMES if self.desktop.visible_window(NAMES[other])], [room])
        return self.page_of(room)

    def page_of(self, room):
        page = self.keep(self.messenger.page("/chat.html"))
        page.wait_for("document.querySelector('#chats .chat') != null")
        self.assertEqual(page.run("document.querySelector('#room-name').innerText"), NAMES[room])
        return page

    def close_room(self, room):
        self.desktop.run("xdotool", "windowactivate", "--sync", self.desktop.visible_window(NAMES[room]), "key", "alt+F4")
        self.wait_until_gone()

    def wait_until_gone(self):
        wait_until(lambda: not any(map(self.desktop.visible_window, NAMES.values())), "no room is on the screen")

    def test_show_each_room_whatever_becomes_of_the_processes(self):
        self.open_room("r4")
        window = self.desktop.visible_window(NAMES["r4"])
        self.close_room("r4")
        self.messenger.page("about:blank").close()
        time.sleep(0.2)  # the program gets to know that the page is gone
        page = self.open_room("r3")
        self.assertEqual(self.desktop.visible_window(NAMES["r3"]), window, "it was lent")

        page.run("setTimeout(() => { for (;;); })")
        self.close_room("r3")
        self.open_room("r4")
        for process in self.renderers() - self.main_renderers:
            os.kill(process, signal.SIGKILL)
        self.page_of("r4")

    def test_show_nothing_of_a_user_who_has_signed_out(self):
        self.open_room("r4")
        self.close_room("r4")
        self.organisation.faults = {"pages": "silent"}
        self.ask_for("r4")
        self.ask_for("r3")
        self.page.click("#sign-out")
        self.page.wait_for_view("sign-in")
        self.organisation.faults = {}
        time.sleep(1)
        self.wait_until_gone()

        self.organisation.settings[SETTING] = "false"
        self.page.sign_in("hana")
        wait_until(lambda: self.renderers() == self.main_renderers, "no hidden window is left")
