import time

from fixture import EndToEndTest
from loudspeaker import Loudspeaker
from processes import wait_until

CORNERS = (20, 20), (1900, 20)  # one on each monitor, where no window is


class Pokes(EndToEndTest):
    """What makes the user look up."""

    def setUp(self):
        super().setUp()
        self.loudspeaker = self.keep(Loudspeaker(self.folder))
        self.installation.variables |= self.loudspeaker.environment
        self.desktop = self.open_desktop(monitors=2, compositor=True, scale=1.5)
        self.page = self.keep(self.start_messenger(desktop=self.desktop).page())
        self.page.wait_for_view("sign-in")
        self.window = self.desktop.wait_for_window("MorvaneTalk")
        self.bright = self.desktop.colours_at(*CORNERS)

    def place(self):
        return self.desktop.place_of(self.window)

    def is_dimmed(self):
        """Both monitors are, or neither."""
        dimmed = {now < before for now, before in zip(self.desktop.colours_at(*CORNERS), self.bright)}
        return len(dimmed) == 1 and dimmed.pop()

    def test_a_colleagues_poke_is_seen_felt_and_heard(self):
        movements = self.folder / "movements"
        self.desktop.record_movements(self.window, movements)
        self.page.sign_in("hana")
        self.page.wait_for_view("main")
        self.page.wait_for("document.querySelector('#rooms .room') != null")
        place, moved = self.place(), movements.stat().st_size
        self.assertGreater(moved, 0, "the main view is larger")
        self.assertFalse(self.loudspeaker.has_sounded())
        self.organisation.rooms.send(self.organisation.rooms.by_code["r2"], "u2", "콕! 회의 시작해요")
        wait_until(lambda: movements.stat().st_size > moved, "the window shakes")
        wait_until(self.is_dimmed, "both monitors are dimmed")
        self.page.run("onclick = () => { window.isClicked = true; }")
        self.desktop.click(self.window, 300, 300)
        self.page.wait_for("window.isClicked", patience=1)
        wait_until(self.loudspeaker.has_sounded, "ouch")
        wait_until(lambda: not self.is_dimmed(), "the banner is gone")
        self.assertEqual(self.place(), place)

    def test_a_message_is_heard_though_nobody_has_touched_the_window(self):
        """As after a start with the session."""
        self.assertEqual(self.page.ask("login", userId="hana", password="trial")[0], "Resolve")
        self.organisation.rooms.send(self.organisation.rooms.by_code["r2"], "u2", "회의 시작해요")
        wait_until(self.loudspeaker.has_sounded, "its sound")

    def test_the_shaken_window_ends_at_its_pixel(self):
        # One that isn't a place of the program's own, which counts in larger steps here.
        self.desktop.run("xdotool", "windowmove", self.window, "965", "20", "sleep", "0.7")
        place = self.place()
        self.page.answer("windowShake", amplitudePx=37, durationMs=1500)
        wait_until(lambda: self.place() != place, "the window shakes")
        wait_until(lambda: self.place() == place, "it is back")

    def test_the_shaken_window_gives_way_to_the_users_hand(self):
        self.assertEqual(self.page.answer("windowShake", amplitudePx=24, durationMs=3000), {"ok": True, "reason": "ok"})
        left = self.place()[0]
        self.desktop.run("xdotool", "mousemove", "--window", self.window, "200", "15", "mousedown", "1")

        def follows():
            self.desktop.run("xdotool", "mousemove_relative", "4", "0", "sleep", "0.02")
            return self.place()[0] > left + 100
        wait_until(follows, "the window follows the mouse")
        self.assertEqual(self.page.answer("windowShake", amplitudePx=24, durationMs=3000)["reason"], "dragging")
        self.desktop.run("xdotool", "mouseup", "1")

    def test_the_banner_waits_for_who_is_away(self):
        time.sleep(5)
        self.page.answer("pokeBanner", text="회의", durationMs=1000, holdWhileIdle=True, idleThresholdMs=5000)
        time.sleep(2)
        self.assertTrue(self.is_dimmed())
        self.desktop.run("xdotool", "mousemove_relative", "1", "1")
        wait_until(lambda: not self.is_dimmed(), "the banner is gone")
