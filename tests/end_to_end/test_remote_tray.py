"""The icon of remote control, with a small program in place of the screens."""

import json
import os
import subprocess
import tempfile
import time
import unittest

import processes
from desktop import Desktop
from processes import wait_until

PROGRAM = f"{os.environ['MORVANE_BUILD']}/bin/tray_window"


class Tray(unittest.TestCase):
    def open_window(self, **desktop):
        self.desktop = self.enterContext(Desktop(**desktop))
        home = self.enterContext(tempfile.TemporaryDirectory())
        self.program = processes.start([PROGRAM], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                       env=os.environ | self.desktop.environment | {"HOME": home})
        self.addCleanup(self.program.communicate)
        self.addCleanup(self.program.kill)
        self.window = self.desktop.wait_for_window("Tray")

    def ask(self, method, **arguments):
        self.program.stdin.write(f"{method} {json.dumps(arguments)}\n".encode())
        self.program.stdin.flush()
        return processes.read_line(self.program.stdout.fileno())

    def others(self):
        """The icon, and the menu while it is open."""
        return self.desktop.visible_windows_of("tray_window") - {self.window}

    def is_shown(self):
        return self.desktop.visible_window("Tray") == self.window

    def test_a_hidden_window_comes_up_for_a_session_only_and_leaves_the_keyboard_alone(self):
        self.open_window()
        self.ask("update")
        wait_until(self.others, "the icon is there")
        self.assertEqual(self.ask("windowHidden"), "done")
        self.ask("update", active=True)
        wait_until(self.is_shown, "it comes up")
        owner = self.desktop.run("xprop", "-id", self.window, "_NET_WM_USER_TIME_WINDOW").split()[-1]
        self.assertRegex(self.desktop.run("xprop", "-id", owner, "_NET_WM_USER_TIME"), "= 0$")
        self.ask("update")
        wait_until(lambda: not self.is_shown(), "it is hidden again")

    def test_an_open_menu_stays_as_it_is(self):
        self.open_window()
        self.ask("update", canDisconnect=True)
        icon, = wait_until(self.others, "the icon is there")
        self.desktop.click(icon, 5, 5, button=3)
        menu, = wait_until(lambda: self.others() - {icon}, "the menu is open")
        place = self.desktop.place_of(menu)
        self.ask("update")
        time.sleep(0.3)  # nothing tells that nothing moves
        self.assertEqual(self.desktop.place_of(menu), place)

    def test_without_a_tray_no_window_can_be_hidden_in_it(self):
        self.open_window(tray=False)
        self.ask("update")
        self.assertEqual(self.ask("windowHidden"), "TRAY_UNAVAILABLE")
