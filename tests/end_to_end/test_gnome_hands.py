"""What somebody does from afar on a GNOME desktop, whose programs needn't know X."""

import time

import widgets
from gnome import Gnome
from processes import wait_until
from shown_pc import ShownPcTest

TITLE = "QZ Remote.*"
TYPED = "안녕 Hé€!"


class GnomeHands(ShownPcTest):
    def open_desktop(self, **how):
        return self.keep(Gnome())

    def middle_of(self, text):
        left, top, width, height = widgets.wait_for(self.desktop, text)
        return left + width // 2, top + height // 2

    def test_reach_every_program_but_ours(self):
        self.start_remote("qzremote://guest", desktop=self.desktop)
        widgets.press(self.desktop, "계속")
        self.desktop.answer_sharing(True)
        viewer = self.join()
        self.let_in(viewer)
        button = self.middle_of("공유 중단")
        own = self.desktop.wait_for_window(TITLE)

        viewer.click(button)
        viewer.press("Tab")
        viewer.press("Enter")
        time.sleep(1)  # nothing tells that nothing will come
        widgets.wait_for(self.desktop, "공유 중단")

        self.desktop.start("gnome-text-editor")
        editor = self.desktop.wait_for_window(".*Text Editor")
        self.desktop.activate(editor)
        self.desktop.move_window(editor, button[0] - 200, button[1] - 200)
        wait_until(lambda: not self.desktop.visible_window(TITLE), "our window makes room")
        for attempt in range(5):  # he calls it back himself, and clicks before X knows that it is there
            viewer.press("Alt", "Tab")
            for _ in range(5):
                viewer.click(button)
            viewer.point((50, attempt))
            wait_until(lambda: viewer.is_over or self.desktop.evaluate("global.get_pointer()")[:2] == [50, attempt], "he is done")
            self.assertFalse(viewer.is_over)
            self.desktop.activate(editor)
            wait_until(lambda: not self.desktop.visible_window(TITLE), "it makes room again")
        viewer.offer_files({"메모.txt": b"14:00"})
        wait_until(lambda: self.desktop.evaluate(
            "global.get_window_actors().some(({meta_window}) => meta_window.demands_attention)"), "its user is called")
        self.desktop.activate(own)
        widgets.press(self.desktop, "수락")
        self.desktop.activate(editor)
        wait_until(lambda: not self.desktop.visible_window(TITLE), "it makes room again")
        viewer.click(button)
        self.desktop.run("sh", "-c", "printf '내 것' | xclip -selection clipboard >/dev/null")
        wait_until(lambda: viewer.clipboard == ["내 것"], "he has it, too")
        for _ in range(5):
            viewer.type(TYPED)
            viewer.press("Shift", "A")
            viewer.press("A")
            viewer.press("Shift", "1")
        viewer.hold("Backspace")  # its release never comes
        time.sleep(1.5)  # programs begin to repeat a key much earlier
        viewer.type("\n끝")
        viewer.press("Ctrl", "V")
        viewer.press("Ctrl", "A")
        viewer.press("Ctrl", "C")
        wait_until(lambda: len(viewer.clipboard) > 1, "he has copied it")
        self.assertEqual(viewer.clipboard, ["내 것", (5 * f"{TYPED}Aa!")[:-1] + "\n끝내 것"])

        viewer.type("새")  # in place of what is selected
        viewer.press("Ctrl", "A")
        viewer.press("Ctrl", "C")
        wait_until(lambda: viewer.clipboard[-1] == "새", "it has taken its place")

        self.desktop.activate(own)
        time.sleep(0.6)  # an earlier click might still be the viewer's
        self.desktop.click_at(*self.middle_of("공유 중단"))
        wait_until(lambda: viewer.is_over, "its user has ended it")
