from fixture import EndToEndTest
from processes import wait_until

STEP = 12  # there is not much more room on the screen when everything is larger


class Frame(EndToEndTest):
    """The main window has no frame of the desktop's: the page and a thin rim stand in for it."""

    def open_window(self):
        messenger = self.start_messenger(desktop=self.desktop)
        self.window = self.desktop.wait_for_window("MorvaneTalk")
        page = self.keep(messenger.page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        return messenger, page

    def place(self):
        return self.desktop.place_of(self.window)

    def wait_for_place(self, expected, what):
        """Where everything is larger, windows grow by two pixels at a time."""
        def is_there():
            return all(abs(is_ - should) <= 2 for is_, should in zip(self.place(), expected))
        try:
            wait_until(is_there, what, patience=5)
        except TimeoutError:
            self.fail(f"{what}: {self.place()}, not {expected}")

    def wait_until_maximized(self):
        wait_until(lambda: self.place()[:3] == (0, 0, 1920), "maximised")

    def move_resize_maximize_and_start_again(self, scale):
        self.desktop = self.open_desktop(scale=scale)
        messenger, page = self.open_window()
        self.assertEqual(page.run("devicePixelRatio"), scale)
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
        self.assertEqual(page.ask("SetCredential", userId="hana", autoLogin=True)[0], "Resolve")
        wait_until(lambda: self.place()[2] > 1000 * scale, "the main layout")

        left, top, width, height = self.place()
        self.desktop.drag(self.window, 200, round(15 * scale), 70, -STEP // 2)
        self.wait_for_place((left + 70, top - STEP // 2, width, height), "moved by its caption")

        for edge, (x, y), (right, down), change in (
                ("right", (-2, 300), (STEP, 0), (0, 0, STEP, 0)),
                ("left", (1, 300), (-STEP, 0), (-STEP, 0, STEP, 0)),
                ("lower", (300, -2), (0, STEP), (0, 0, 0, STEP)),
                ("lower right", (-2, -2), (-STEP, -STEP), (0, 0, -STEP, -STEP)),
                ("lower left", (1, -2), (STEP, STEP), (STEP, 0, -STEP, STEP)),
                ("upper", (300, 4), (0, STEP), (0, STEP, 0, -STEP)),
                ("upper left", (7, 4), (-STEP, -STEP), (-STEP, -STEP, STEP, STEP)),
                ("upper right", (-2, 4), (STEP, STEP), (0, STEP, STEP, -STEP))):
            expected = tuple(map(sum, zip(self.place(), change)))
            self.desktop.drag(self.window, x, y, right, down)
            self.wait_for_place(expected, f"resized at its {edge} edge")

        def click_maximize_button():
            page.wait_for(f"Math.abs(innerWidth * {scale} - {self.place()[2]}) < 15")  # it has followed the window
            self.desktop.click(self.window, round(-66 * scale), round(15 * scale))

        own_place = self.place()
        self.desktop.click(self.window, 300, 15, times=2)
        self.wait_until_maximized()
        click_maximize_button()
        self.wait_for_place(own_place, "back from being maximised")
        click_maximize_button()
        self.wait_until_maximized()

        self.assertEqual(messenger.stop(), 0)
        self.open_window()
        self.wait_for_place(own_place, "back after a restart")

    def test_does_not_hang_on_the_mouse_after_a_flick(self):
        self.desktop = self.open_desktop()
        self.open_window()
        for _ in range(10):
            self.desktop.run("xdotool", "mousemove", "--window", self.window, "200", "15", "sleep", "0.1",
                             "mousedown", "1", "sleep", "0.1", "mousemove_relative", "30", "0", "mouseup", "1",
                             "sleep", "0.2")
            place = self.place()
            self.desktop.run("xdotool", "mousemove_relative", "0", "60", "sleep", "0.1")
            self.assertEqual(self.place(), place)

    def test_fits_the_small_monitor_that_is_left(self):
        self.desktop = self.open_desktop()
        _, page = self.open_window()
        page.sign_in("hana")
        page.wait_for_view("main")
        self.desktop.click(self.window, 300, 15, times=2)
        self.wait_until_maximized()
        self.desktop.change_size(1366, 700)

        def fits():
            _, top, width, height = self.place()
            return width == 1366 and top + height <= 700
        wait_until(fits, "as large as the monitor")

    def test_has_no_black_line_below_the_page_where_everything_is_a_quarter_larger(self):
        self.desktop = self.open_desktop(scale=1.25)
        _, page = self.open_window()
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
        wait_until(lambda: self.place()[2] > 1250, "the main layout")
        self.desktop.run("xdotool", "windowsize", self.window, "1300", "972")
        page.wait_for("innerHeight > 770")  # it has followed the window

        def is_page_on_rim():
            left, top, _, height = self.place()
            return (0, 0, 0) not in self.desktop.colours_at(*((left + 200, top + height - y) for y in range(1, 9)))
        wait_until(is_page_on_rim, "the page meets the rim")

    def test_follows_the_mouse_and_comes_back_to_its_place(self):
        self.move_resize_maximize_and_start_again(scale=1)

    def test_follows_the_mouse_where_everything_is_larger(self):
        self.move_resize_maximize_and_start_again(scale=1.5)
