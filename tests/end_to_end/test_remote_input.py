"""What somebody does from afar, in programs of all kinds."""

import os
import random
import re
import subprocess
import unittest

import processes
from desktop import Desktop
from hands import LocalHands

SYLLABLES = int(os.environ.get("INPUT_SYLLABLES", 40))  # 300 show more
WIDTH, HEIGHT = 1920, 1200
BIN = f"{os.environ['MORVANE_BUILD']}/bin"


class RemoteInput(unittest.TestCase):
    def setUp(self):
        self.desktop = self.enterContext(Desktop(size=f"{WIDTH}x{HEIGHT}", monitors=2))
        self.environment = os.environ | self.desktop.environment | {"QTWEBENGINE_DISABLE_SANDBOX": "1"}

    def print_keyboard(self):
        keyboard = self.desktop.run("xkbcomp", self.environment["DISPLAY"], "-")
        # That a key repeats is told at length once this has been off for a moment.
        return re.sub(r"repeat= Yes,|symbols\[Group1\]=|\s", "", keyboard)

    def test_reaches_a_qt_program(self):
        self.write_into(f"{BIN}/text_field")

    def test_reaches_a_web_page(self):
        self.write_into(f"{BIN}/text_field", "page")

    def test_reaches_a_gtk_program(self):
        self.write_into("zenity", "--text-info", "--editable", "--title=Field", "--width=600", "--height=400")

    def write_into(self, *program):
        keyboard = self.print_keyboard()
        program = self.enterContext(processes.start(program, env=self.environment, stdout=subprocess.PIPE))
        self.addCleanup(program.kill)
        window = self.desktop.wait_for_window("Field")
        processes.wait_until(lambda: self.desktop.active_window() == window, "it is in front")
        left, top, width, height = self.desktop.place_of(window)
        first_line, middle = top + 20, (left + width // 2, top + height // 2)

        hands = LocalHands(f"{BIN}/controlled_input", self.environment, (WIDTH, HEIGHT))
        self.addCleanup(hands.close)
        hands.click(middle)
        hands.type("잘못 쓴 것")
        hands.drag((left + 200, first_line), (left + 100, first_line), (left + 2, first_line))
        letters = [chr(random.randint(ord("가"), ord("힣"))) for _ in range(SYLLABLES)]
        text = "".join(letters) + " Ab,1" + 50 * "\n"
        self.assertTrue(hands.type(text))

        def shows_text():  # in the first line
            return min(map(sum, self.desktop.colours_at(*((left + x, first_line) for x in range(20, 400))))) < 300

        # Whatever a page still has to write takes it back to the end. GTK sometimes stops half-way there.
        processes.wait_until(lambda: not shows_text() or hands.turn_wheel(middle, -30), "it is written")
        processes.wait_until(lambda: hands.turn_wheel(middle, 30) or shows_text(), "it is at the top")
        hands.click((left + 14, first_line))
        # One by one, and with Shift: so they come from somebody who writes quickly.
        hands.do(hands.key("Shift", True), *({"t": "text", "text": letter} for letter in "처음 "), hands.key("Shift", False))
        hands.press("Ctrl", "A")
        hands.press("Ctrl", "C")
        hands.press("Ctrl", "End")
        hands.press("Ctrl", "V")
        hands.click((left + width - 30, top + height - 20))
        written, _ = program.communicate(timeout=20)
        self.assertEqual(written.decode().rstrip(), (2 * f"처음 {text}").rstrip())
        self.assertEqual(self.print_keyboard(), keyboard)
