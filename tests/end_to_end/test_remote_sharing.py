"""What of this PC is shown: the displays and windows that its user has checked, and nothing else."""

import itertools
import os
import subprocess
import time

import processes
import widgets
from processes import wait_until
from remote_fixture import RemoteControlTest
from trial.remote_control import HOST, VIEWER

DISPLAY, WINDOW = "모니터 2", "Field"
DISPLAY_SIZE = 960, 1200
PICKER = "QZ Remote — 공유할 대상 선택"
TURNS = int(os.environ.get("TERMINAL_TURNS", 5))  # 20 show more
START, GONE = "공유 시작", "고른 대상이 사라졌습니다 — 목록에서 다시 골라 주세요"


class SharedSources(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop(monitors=2)
        self.organisation.remote_control.live_video = "peer"

    def share(self):
        """The question what to show, and who will see it."""
        secrets = self.organisation.remote_control.found("u1", "u2")
        self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=self.desktop)
        return self.open_viewer(secrets[VIEWER])

    def open_window(self):
        program = self.start_program("text_field")
        self.desktop.wait_for_window(WINDOW)
        return program

    def test_are_shown_whatever_else_has_gone(self):
        program = self.open_window()
        viewer = self.share()
        for button in (WINDOW, DISPLAY):
            widgets.press(self.desktop, button)
        program.kill()
        self.desktop.click(self.desktop.wait_for_window(PICKER), -60, -35)  # START, before the list is read anew
        if wait_until(self.hear_of_choice, "it is made or refused") == GONE:
            widgets.press(self.desktop, START)
        self.wait_for_display(viewer, 0)
        offered = wait_until(lambda: viewer.page.run("document.querySelector('#displays').childElementCount"), "he knows")
        self.assertEqual(offered, 1)

        self.open_window()
        for red in range(10, 210, 20):
            widgets.press(self.desktop, "공유 대상 변경")
            for button in (DISPLAY, WINDOW):  # one is checked, the other isn't
                widgets.press(self.desktop, button)
            widgets.press(self.desktop, "이 대상으로 변경")
            is_window = red // 20 % 2 == 0
            for further in (0, 10):
                self.wait_for_window(viewer) if is_window else self.wait_for_display(viewer, red + further)
                self.organisation.relay.drop()

    def test_end_with_their_display_and_never_turn_to_another(self):
        self.start_program("file_window")
        film = self.desktop.wait_for_window("Files")
        viewer = self.share()
        widgets.press(self.desktop, START)
        self.wait_for_display(viewer, 0)
        viewer.page.run("""window.brightest = 0, setInterval(() => {
            const row = document.querySelector('canvas').getContext('2d').getImageData(0, 400, 960, 1).data;
            brightest = Math.max(brightest, ...row.filter((_, i) => i % 4 == 2));
        }, 10)""")
        seen, places = [viewer.page.run("brightest")], itertools.cycle(range(1000, 1600, 30))
        self.desktop.run("xrandr", "--delmonitor", "left")

        def play():
            self.desktop.run("xdotool", "windowmove", film, str(next(places)), "300")
            seen.append(viewer.page.run("brightest"))

        with self.assertRaises(ValueError):  # the page goes at the end
            wait_until(play, "it has ended")
        self.assertLess(max(seen), 50)

    def test_are_all_that_the_viewer_types_into(self):
        """While he writes commands a terminal comes to the front: he may have opened it by a shortcut."""
        self.open_window()
        shell = self.keep(processes.start(["xterm", "-title", "Terminal", "-e", "sh"], cwd=self.folder,
                                          env=os.environ | self.desktop.environment, stderr=subprocess.DEVNULL))
        self.addCleanup(shell.kill)
        terminal, field = map(self.desktop.wait_for_window, ("Terminal", WINDOW))
        viewer = self.share()
        for button in (WINDOW, START):
            widgets.press(self.desktop, button)
        self.wait_for_window(viewer)
        for turn in range(TURNS):
            self.desktop.run("xdotool", "windowactivate", "--sync", field)
            viewer.type(1300 * ">x\n")  # each makes a file
            time.sleep(0.2 + 0.05 * (turn % 10))
            self.desktop.run("xdotool", "windowactivate", "--sync", terminal, "sleep", "0.5")
            self.assertFalse((self.folder / "x").exists(), turn)

    def hear_of_choice(self):
        texts = widgets.read(self.desktop)
        return GONE if GONE in texts else START not in texts

    def wait_for_display(self, viewer, red):
        """The right one's picture, as it is now."""
        self.desktop.run("xsetroot", "-solid", f"#{red:02x}8000")
        wait_until(lambda: viewer.get_picture_size() == DISPLAY_SIZE and
                   abs(viewer.colours_at((940, 20))[0][0] - red) < 8, f"the display is there, {red}")

    def wait_for_window(self, viewer):
        wait_until(lambda: viewer.get_picture_size() not in (None, DISPLAY_SIZE) and
                   min(viewer.colours_at((300, 200))[0]) > 240, "the window is there")
