from fixture import EndToEndTest
from processes import wait_until

TITLE = "MorvaneTalk"


class Window(EndToEndTest):
    def open_window(self, **desktop):
        self.desktop = self.open_desktop(**desktop)
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.window = self.desktop.wait_for_window(TITLE)

    def close_window(self):
        self.desktop.run("xdotool", "windowactivate", "--sync", self.window, "key", "alt+F4")
        wait_until(lambda: not self.desktop.visible_window(TITLE), "the window disappears")
        self.assertIsNone(self.messenger.process.poll())

    def click_tray_icon(self, button):
        icon = wait_until(lambda: self.desktop.tray_icon("Morvane-Talk"), "an icon in the tray")
        self.desktop.run("xdotool", "mousemove", "--window", icon, "12", "12", "click", button)

    def test_closing_hides_to_the_tray_whose_menu_ends_the_program(self):
        self.open_window()
        self.close_window()
        self.assertNotIn("Iconic", self.desktop.run("xprop", "-id", self.window, "WM_STATE"))

        self.click_tray_icon(button="1")
        self.desktop.wait_for_window(TITLE)

        self.close_window()
        self.click_tray_icon(button="3")
        menu_end = ("key", "--delay", "100", "Up", "Return")
        wait_until(lambda: self.desktop.run("xdotool", *menu_end) or self.messenger.process.poll() is not None,
                   "the menu's last item ends the program")
        self.assertEqual(self.messenger.process.wait(), 0)

    def test_closing_minimises_where_there_is_no_tray(self):
        self.open_window(tray=False)
        self.close_window()
        self.assertIn("Iconic", self.desktop.run("xprop", "-id", self.window, "WM_STATE"))

    def test_sigterm_ends_the_program_in_order(self):
        self.open_window()
        self.assertEqual(self.messenger.stop(), 0)
