import os
import subprocess

import processes
from fixture import EndToEndTest
from processes import wait_until

TOAST = "MorvaneTalk Notification"


class Notifications(EndToEndTest):
    """A colleague's message shows as a card in the corner, while the user works with another program."""

    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop(monitors=2, scale=1.5, compositor=True)
        self.page = self.keep(self.start_messenger(desktop=self.desktop).page())
        self.page.sign_in("hana")
        self.page.wait_for_view("main")
        self.page.wait_for("document.querySelector('#rooms .room') != null")

        self.events = self.folder / "events"  # what the other program hears
        with self.events.open("w") as file:
            program = processes.start(["xev", "-name", "other", "-geometry", "940x1100+0+0"], stdout=file,
                                      stderr=subprocess.DEVNULL, env=os.environ | self.desktop.environment)
        self.addCleanup(processes.stop, program)
        self.other = self.desktop.wait_for_window("other")
        self.desktop.run("xdotool", "windowactivate", "--sync", self.other)

    def show_card(self, text):
        self.organisation.rooms.send(self.organisation.rooms.by_code["r2"], "u2", text)
        return self.desktop.wait_for_window(TOAST)

    def wait_until_heard(self, event):
        wait_until(lambda: event in self.events.read_text(), f"the other program hears of a {event}")

    def wait_until_gone(self):
        wait_until(lambda: not self.desktop.visible_window(TOAST), "the card is gone")

    def test_leave_the_other_program_alone_and_open_their_room(self):
        window = self.show_card("회의 자료 보셨어요?")
        self.desktop.run("xdotool", "key", "a")
        self.wait_until_heard("KeyPress")
        self.desktop.click(window, -50, 50)
        self.wait_until_heard("ButtonPress")
        self.assertEqual(self.desktop.active_window(), self.other)
        self.assertEqual(self.desktop.visible_window(TOAST), window)

        self.desktop.click(window, -50, -50)
        self.page.wait_for("document.querySelector('#chats').innerText.includes('회의 자료 보셨어요?')")
        self.wait_until_gone()
        self.assertEqual(self.events.read_text().count("ButtonPress"), 1)

    def test_go_when_the_user_signs_out(self):
        self.show_card("퇴근하셨어요?")
        self.page.click("#sign-out")
        self.wait_until_gone()
