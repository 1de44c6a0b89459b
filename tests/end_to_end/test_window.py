import contextlib

from fixture import EndToEndTest
from processes import be_patient, wait_until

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

    def find_icon(self):
        """It comes a moment after the window."""
        return wait_until(lambda: self.desktop.visible_windows_of("Morvane-Talk") - {self.window}, "the icon").pop()

    def open_menu(self, icon):
        """Clicks again when the menu was closed at once by the news, come late, that the window has lost the focus."""
        shown = self.desktop.visible_windows_of("Morvane-Talk")

        def visible_menu():
            return self.desktop.visible_windows_of("Morvane-Talk") - shown
        for _ in range(5):
            self.desktop.click(icon, 12, 12, button=3)
            with contextlib.suppress(TimeoutError):
                return wait_until(visible_menu, "the icon's menu", patience=4).pop()
        self.fail("the icon has no menu")

    def test_closing_hides_to_the_tray_whose_menu_ends_the_program(self):
        self.open_window()
        self.close_window()
        self.assertNotIn("Iconic", self.desktop.run("xprop", "-id", self.window, "WM_STATE"))

        icon = self.find_icon()
        self.desktop.click(icon, 12, 12)
        self.desktop.wait_for_window(TITLE)

        self.close_window()
        self.desktop.click(self.open_menu(icon), 30, -10)
        self.assertEqual(self.messenger.process.wait(be_patient(20)), 0)

    def test_signs_out_by_the_tray_menu(self):
        self.open_window()
        with self.messenger.page() as page:
            page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
            self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
            self.desktop.click(self.open_menu(self.find_icon()), 30, -32)
            wait_until(lambda: self.desktop.place_of(self.window)[2] < 450, "the small window for signing in")

            page.answer("setTrayMenuState", v=1, userId="u1", items={"memoWindows": True, "memoList": True})
            menu = self.open_menu(self.find_icon())
            self.assertLess(self.desktop.place_of(menu)[3], 110, "there are no notes for nobody")

    def test_hides_and_shows_the_notes_by_the_tray_menu(self):
        self.open_window()
        icon = self.find_icon()
        with self.messenger.page() as page:
            page.sign_in("hana")
            page.wait_for_view("main")
            self.check_who_comes_back_goes_on_writing(page, icon)
            page.run("WindowsBridge.postMessage(JSON.stringify({ action: 'openWindow', type: 'postit', id: 1 }))")
            note = self.desktop.wait_for_window("메모")
            self.desktop.click(self.open_menu(icon), 30, -62)
            wait_until(lambda: not self.desktop.visible_window("메모"), "the note is hidden")
            self.desktop.click(self.open_menu(icon), 30, -84)
            self.assertEqual(self.desktop.wait_for_window("메모"), note)

    def check_who_comes_back_goes_on_writing(self, page, icon):
        page.click_when_there("#rooms [data-channel-code=r2]")
        page.wait_for("document.activeElement.id == 'chat-text'")
        self.desktop.click(self.window, -25, 18)
        wait_until(lambda: not self.desktop.visible_window(TITLE), "the window disappears")
        self.desktop.click(icon, 12, 12)
        self.desktop.wait_for_window(TITLE)
        page.wait_for("document.hasFocus()")
        self.desktop.run("xdotool", "type", "hello")
        page.wait_for("document.querySelector('#chat-text').value == 'hello'")

    def test_closing_minimises_where_there_is_no_tray(self):
        self.open_window(tray=False)
        self.close_window()
        self.assertIn("Iconic", self.desktop.run("xprop", "-id", self.window, "WM_STATE"))

    def test_sigterm_ends_the_program_in_order(self):
        self.open_window()
        self.assertEqual(self.messenger.stop(), 0)
