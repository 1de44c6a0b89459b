import os
import subprocess
import time

import processes
from fixture import EndToEndTest
from processes import wait_until
from trial.notes import list_receivers

TOAST = "MorvaneTalk Notification"


class Notifications(EndToEndTest):
    """A colleague's message shows as a card in the corner, while the user works with another program."""

    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop(monitors=2, scale=1.5, compositor=True)
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.page = self.keep(self.messenger.page())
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
        window = self.show_card("<p>회의 자료 &lt;보셨어요?&gt;</p>")
        card = self.keep(self.messenger.page("/notification.html"))
        self.assertEqual(card.run("document.querySelector('#cards .role').innerText"), "회의 자료 <보셨어요?>")
        self.desktop.run("xdotool", "key", "a")
        self.wait_until_heard("KeyPress")
        self.desktop.click(window, -50, 50)
        self.wait_until_heard("ButtonPress")
        self.assertEqual(self.desktop.active_window(), self.other)
        self.assertEqual(self.desktop.visible_window(TOAST), window)

        self.desktop.click(window, -50, -50)
        self.page.wait_for("document.querySelector('#chats').innerText.includes('회의 자료 <보셨어요?>')")
        self.wait_until_gone()
        self.assertEqual(self.events.read_text().count("ButtonPress"), 1)

    def follow_card(self, is_there):
        """Clicks again when the first click came before the card was drawn."""
        def click():
            if card := self.desktop.visible_window(TOAST):
                self.desktop.click(card, -50, -50)
            time.sleep(1)
            return is_there()
        wait_until(click, "what the card leads to")

    def test_open_the_rooms_own_window_a_note_and_a_notification(self):
        self.page.click_when_there("#rooms [data-channel-code=r2]")
        self.page.wait_for("document.activeElement.id == 'chat-text'")
        self.page.click("#pop-out")
        room = self.desktop.wait_for_window("이두리.*")
        room_page = self.keep(self.messenger.page("/chat.html"))
        room_page.wait_for("document.hasFocus() && document.activeElement.id == 'chat-text'")
        self.desktop.run("xdotool", "windowactivate", "--sync", self.other)
        room_page.wait_for("!document.hasFocus()")  # else the message is read at once
        self.show_card("여기예요")
        self.follow_card(lambda: self.desktop.active_window() == room)

        self.organisation.notes.send("u2", "점심 모임", "<p>1층</p>", list_receivers(["u1"]))
        self.follow_card(lambda: self.page.run("document.querySelector('#message:not([hidden]) h1')?.innerText") == "점심 모임")
        self.organisation.notifications.send("u1", "휴가 승인")
        self.follow_card(lambda: self.page.run("""
            document.querySelector('#notifications:not([hidden]) [aria-expanded=true] .name')?.innerText""") == "휴가 승인")

    def test_go_when_the_user_signs_out(self):
        self.show_card("퇴근하셨어요?")
        self.page.click("#sign-out")
        self.wait_until_gone()
