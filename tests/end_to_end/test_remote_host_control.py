"""What comes into this PC while somebody controls it: letters, keys and buttons, files."""

import random
import time

import widgets
from processes import wait_until
from shown_pc import ShownPcTest


class ControlledPc(ShownPcTest):
    def write(self, act):
        """What is in a text field afterwards."""
        _, viewer = self.show()
        program = self.start_program("text_field")
        left, top, width, height = self.desktop.place_of(self.desktop.wait_for_window("Field"))
        viewer.click((left + width // 2, top + height // 2))
        act(viewer)
        viewer.click((left + width - 30, top + height - 20))
        return program.communicate(timeout=20)[0].decode()

    def test_takes_what_is_written_quickly(self):
        text = "".join(chr(random.randint(ord("가"), ord("힣"))) for _ in range(60))
        def write_letters(viewer):
            for letter in text:
                viewer.type(letter)
        self.assertEqual(self.write(write_letters), text)

    def test_loses_one_letter_by_a_key_whose_release_never_comes(self):
        def press_without_release(viewer):
            viewer.type("가나다라마")
            viewer.hold("Backspace")
            time.sleep(1.5)  # desktops begin to repeat a key much earlier
        self.assertEqual(self.write(press_without_release), "가나다라")

    def hold_something(self, viewer):
        viewer.hold("Shift")
        viewer.grab((100, 100))
        wait_until(self.desktop.is_anything_held, "it is down")

    def test_has_nothing_down_when_the_line_has_broken(self):
        _, viewer = self.show()
        self.hold_something(viewer)
        self.organisation.relay.drop()
        wait_until(lambda: not self.desktop.is_anything_held(), "it is let go of")

    def test_has_nothing_down_in_the_session_after_a_crash(self):
        remote, viewer = self.show()
        self.hold_something(viewer)
        remote.kill()
        self.assertTrue(self.desktop.is_anything_held())
        self.show()
        self.assertFalse(self.desktop.is_anything_held())

    def test_exchanges_files_when_its_user_agrees(self):
        _, viewer = self.show()
        viewer.offer_files({"메모.txt": b"14:00"})
        widgets.press(self.desktop, "수락")
        received = self.installation.home / "Downloads/메모.txt"
        wait_until(received.exists, "it is among the downloads")
        self.assertEqual(received.read_bytes(), b"14:00")

        self.copy_report()
        widgets.press(self.desktop, "보내기")
        wait_until(lambda: viewer.files.received == {"보고서.pdf": b"report"}, "the other one has it")

    def copy_report(self):
        self.wait_for_heard("HELLO host file")  # what is copied earlier is none of the session's
        report = self.folder / "보고서.pdf"
        report.write_bytes(b"report")
        self.copy(report)

    def test_keeps_nothing_for_the_next_session(self):
        _, first = self.show()
        self.hold_something(first)
        self.copy_report()
        widgets.wait_for(self.desktop, "보내기")
        first.end()
        wait_until(lambda: first.is_over, "it has ended")
        self.assertFalse(self.desktop.is_anything_held())

        widgets.press(self.desktop, "다시 접수하기")
        second = self.join()
        self.let_in(second)
        wait_until(lambda: self.organisation.heard.count("HELLO host file") == 2, "files could go")
        time.sleep(1.5)  # nothing tells that nothing will be offered
        self.assertNotIn("보내기", widgets.read(self.desktop))
        self.assertEqual((second.files.received, second.files.ended), ({}, []))
