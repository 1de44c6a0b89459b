"""GNOME on Wayland, as somebody from afar sees it: through the relay, and as live video."""

import widgets
from gnome import Gnome
from processes import wait_until
from shown_pc import ShownPcTest
from trial.remote_control import HOST, VIEWER

RED, GREEN, BLUE = (255, 0, 0), (0, 255, 0), (0, 0, 255)
MODULE = "qz_remote_pipewire.so"

# In the upper left corner of each monitor, above all else.
PUT_UP_SIGNS = """
    global.signs = Main.layoutManager.monitors.map(({x, y}) => {
        const sign = new imports.gi.Clutter.Actor({x, y, width: 100, height: 100});
        global.stage.add_child(sign);
        return sign;
    }); null"""
KEEP_PAINTING = """
    let red = 0;
    const {GLib, Clutter} = imports.gi;
    global.painting = GLib.timeout_add(GLib.PRIORITY_DEFAULT, 5, () => {
        red = (red + 16) % 256;
        global.signs.forEach((sign) => sign.background_color = new Clutter.Color({red, alpha: 255}));
        return GLib.SOURCE_CONTINUE;
    }); null"""
STOP_PAINTING = "imports.gi.GLib.source_remove(global.painting)"
PAINT_SIGNS = "global.signs.forEach((sign, i) => sign.background_color = imports.gi.Clutter.Color.from_string(%s[i])[1]); null"


class GnomePictures(ShownPcTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.gnome = cls.enterClassContext(Gnome(monitors=("1280x800", "1024x800")))
        cls.gnome.evaluate(PUT_UP_SIGNS)

    def open_desktop(self, **how):
        return self.gnome

    def share(self, link="qzremote://guest"):
        remote = self.start_remote(link, desktop=self.gnome)
        widgets.press(self.gnome, "계속")
        self.gnome.answer_sharing(True)
        return remote

    def check_pictures(self, viewer):
        """Of the primary monitor, at first."""
        wait_until(lambda: viewer.get_picture_size() == (1280, 800), "the picture is there")
        for colours in (RED, BLUE), (BLUE, GREEN):
            self.gnome.evaluate(PAINT_SIGNS % ["#%02x%02x%02x" % colour for colour in colours])
            self.wait_for_sign(viewer, colours[0])

    @staticmethod
    def wait_for_sign(viewer, colour):
        """But for what video loses."""
        wait_until(lambda: max(abs(one - other) for one, other in zip(colour, viewer.colours_at((50, 50))[0])) < 30,
                   f"it is {colour}")

    def test_shows_one_monitor_through_the_relay_and_then_the_other(self):
        self.share()
        viewer = self.join()
        self.let_in(viewer)
        self.check_pictures(viewer)
        viewer.choose_display(1)
        wait_until(lambda: viewer.get_picture_size() == (1024, 800), "he sees the other one")
        self.wait_for_sign(viewer, GREEN)

    def test_goes_to_and_fro_between_monitors_on_which_something_moves(self):
        self.share()
        viewer = self.join()
        self.let_in(viewer)
        self.gnome.evaluate(KEEP_PAINTING)
        self.addCleanup(self.gnome.evaluate, STOP_PAINTING)
        for size in [(1024, 800), (1280, 800)] * 10:
            viewer.choose_display(int(size == (1024, 800)))
            wait_until(lambda: viewer.get_picture_size() == size, "he sees the other one")

    def test_shows_live_video(self):
        for way in "server", "peer":
            with self.subTest(way):
                self.organisation.remote_control.live_video = way
                secrets = self.organisation.remote_control.found("u1")
                remote = self.share(f"qzremote://guest?code={secrets['code']}")
                viewer = self.open_viewer(secrets[VIEWER])
                widgets.press(self.gnome, "연결 허용")
                self.check_pictures(viewer)
                remote.stop()

    def test_shows_live_video_to_who_waits_after_a_link(self):
        """The video is agreed upon before its user has said what may be seen."""
        for way in "server", "peer":
            with self.subTest(way):
                self.organisation.remote_control.live_video = way
                secrets = self.organisation.remote_control.found("u1", "u2")
                remote = self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=self.gnome)
                viewer = self.open_viewer(secrets[VIEWER])
                self.gnome.wait_for_window("Remote desktop")
                self.wait_for_log("[ctrl] 연결됨")
                self.gnome.answer_sharing(True)
                self.check_pictures(viewer)
                remote.stop()

    def test_says_that_pipewire_is_missing_and_asks_nothing(self):
        self.installation.remote_program.with_name(MODULE).unlink()
        self.start_remote("qzremote://guest", desktop=self.gnome)
        widgets.press(self.gnome, "계속")
        widgets.wait_for(self.gnome, "PipeWire를 쓸 수 없어서")
        self.assertFalse(self.gnome.visible_window("Remote desktop"))
