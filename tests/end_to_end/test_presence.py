import os
import subprocess
import time
from pathlib import Path

import processes
from fixture import EndToEndTest
from installation import Installation
from logind import Logind

ONLINE, AWAY, IN_A_MEETING = "1", "2", "5"


class Presence(EndToEndTest):
    """What Duri sees of Hana."""

    def setUp(self):
        super().setUp()
        self.logind = self.keep(Logind())
        self.installation.variables |= self.logind.environment
        self.desktop = self.open_desktop()
        other = Installation(self.folder / "other", os.environ["MORVANE_BUILD"], self.organisation)
        self.colleague = self.sign_in("duri", installation=other)
        self.colleague.click("#people-tab")
        self.colleague.click_when_there("#buddies [data-user-id=u1]")

    def sign_in(self, login_id, **how):
        page = self.keep(self.start_messenger(**how).page())
        page.sign_in(login_id)
        page.wait_for_view("main")
        page.wait_for("document.querySelector('#buddies details') != null")
        return page

    def wait_for_presence(self, presence):
        self.colleague.wait_for(f"document.querySelector('#profile .presence').dataset.presence == {presence}")

    def assert_stays(self, presence, seconds=2.5):
        time.sleep(seconds)
        self.assertEqual(self.colleague.run("document.querySelector('#profile .presence').dataset.presence"), presence)

    def test_is_away_behind_a_locked_screen_and_back_with_the_first_key(self):
        self.sign_in("hana", desktop=self.desktop)
        self.wait_for_presence(ONLINE)
        self.logind.tell("lock")
        self.wait_for_presence(AWAY)
        self.desktop.run("xdotool", "key", "a")  # into the password's field
        self.assert_stays(AWAY)
        self.logind.tell("unlock")
        self.assert_stays(AWAY)
        self.desktop.run("xset", "s", "reset")  # as video players do
        self.assert_stays(AWAY)
        self.desktop.run("xdotool", "key", "Shift_L")
        self.wait_for_presence(ONLINE)

    def test_is_away_behind_a_lock_that_came_before_the_start_or_during_sleep(self):
        self.logind.tell("lock")
        self.sign_in("hana", desktop=self.desktop)
        self.wait_for_presence(AWAY)
        self.logind.tell("unlock")
        time.sleep(1)
        self.desktop.run("xdotool", "mousemove_relative", "1", "1")
        self.wait_for_presence(ONLINE)
        for event in ("sleep", "lock", "wake"):
            self.logind.tell(event)
        self.wait_for_presence(AWAY)

    def test_keeps_what_was_chosen_by_hand(self):
        page = self.sign_in("hana", desktop=self.desktop)
        page.click("#me")
        page.click_when_there(f"#statuses [data-presence='{IN_A_MEETING}']")
        page.wait_for(f"document.querySelector('#statuses [data-presence=\"{IN_A_MEETING}\"]').ariaPressed == 'true'")
        self.wait_for_presence(IN_A_MEETING)
        self.logind.tell("lock")
        self.assert_stays(IN_A_MEETING)
        self.organisation.heard.clear()
        self.organisation.kel.drop_connections()
        processes.wait_until(lambda: {"HI u1", "HI u2"} <= set(self.organisation.heard), "both are back")
        self.wait_for_presence(IN_A_MEETING)
        self.assert_stays(IN_A_MEETING)

    def test_shows_a_new_message_and_phone_number(self):
        page = self.sign_in("hana", desktop=self.desktop)
        page.click("#me")
        for field, text in (("#status-message", "오후에는 외근입니다"), ("#own-mobile", "010-1234-5678")):
            page.click_when_there(field)
            page.run(f"document.querySelector('{field}').select()")
            page.type(text)
            page.click("#profile h1")
            self.colleague.wait_for(f"document.querySelector('#profile').innerText.includes('{text}')")

    def test_believes_the_desktop_where_nobody_may_listen_to_the_keyboard(self):
        idle_time = self.folder / "idle time"
        idle_time.write_text("700000")
        mutter = processes.start(["/usr/bin/python3", Path(__file__).with_name("mutter.py"), idle_time],
                                 env=self.desktop.environment, stdout=subprocess.PIPE)
        self.addCleanup(mutter.stdout.close)
        self.addCleanup(processes.stop, mutter)
        self.assertEqual(processes.read_line(mutter.stdout.fileno()), "ready")
        self.installation.variables["WAYLAND_DISPLAY"] = "wayland-0"
        self.sign_in("hana", desktop=self.desktop)
        self.wait_for_presence(AWAY)
        idle_time.write_text("100")
        self.wait_for_presence(ONLINE)
