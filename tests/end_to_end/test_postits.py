from fixture import EndToEndTest
from processes import wait_until

NOTE = "메모"


class Postits(EndToEndTest):
    """Notes on the desktop."""

    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop(monitors=2, compositor=True)
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.page = self.keep(self.messenger.page())
        self.page.sign_in("hana")
        self.page.wait_for_view("main")
        self.page.click("#open-notes")
        self.list = self.keep(self.messenger.page("/memoList.html"))
        self.list.wait_for("window.initPage && document.querySelector('#notes') != null")
        self.desktop.wait_for_window("메모 목록")

    def notes(self):
        return set(self.desktop.visible_window(NOTE).split())

    def add_note(self):
        """Its window, which has the keyboard."""
        shown = self.notes()
        self.list.click("#add-note")
        window = wait_until(lambda: self.notes() - shown, "a new note").pop()
        wait_until(lambda: self.desktop.active_window() == window, "the keyboard is in the note")
        return window

    def drag_to_the_other_monitor(self, note):
        left, top, width, height = self.desktop.place_of(note)
        self.desktop.drag(note, width // 2, 25, 960, 50)
        place = (left + 960, top + 50, width, height)
        wait_until(lambda: self.desktop.place_of(note) == place, "the note is where the mouse has left it")
        return place

    def test_come_back_after_a_restart_unless_they_were_closed(self):
        note = self.add_note()
        self.desktop.run("xdotool", "type", "--delay", "50", "buy milk")
        place = self.drag_to_the_other_monitor(note)
        closed = self.add_note()
        self.desktop.click(closed, -30, 25)
        wait_until(lambda: self.notes() == {note}, "the other note is closed")

        self.assertEqual(self.messenger.stop(), 0)
        self.messenger = self.start_messenger(desktop=self.desktop)
        note = self.desktop.wait_for_window(NOTE)
        self.assertEqual(self.desktop.place_of(note), place)
        self.assertIn("SKIP_TASKBAR", self.desktop.run("xprop", "-id", note, "_NET_WM_STATE"))
        page = self.keep(self.messenger.page("/memo.html"))
        page.wait_for("document.querySelector('#note-text').value == 'buy milk'")
        self.assertEqual(len(self.keep(self.messenger.page()).answer("getPoppedPostits")["ids"]), 1)

    def test_move_over_when_their_monitor_goes(self):
        note = self.add_note()
        left = self.drag_to_the_other_monitor(note)[0]
        self.desktop.run("xrandr", "--delmonitor", "right")
        wait_until(lambda: self.desktop.place_of(note)[0] == left - 960, "the note stands as it did, on the other monitor")

    def test_go_back_into_the_main_window(self):
        note = self.add_note()
        self.desktop.drag(note, 115, 25, 30, 40)
        wait_until(lambda: not self.notes(), "the note is dropped")
        self.assertEqual(self.page.answer("getPoppedPostits")["ids"], [])
