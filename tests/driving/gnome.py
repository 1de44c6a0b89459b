"""GNOME as Debian starts it: on Wayland, where a program sees and moves nothing of others before the user has said yes."""

import ast
import contextlib
import json
import os
import re
import shutil
import signal
import subprocess
import tempfile
import time
import zlib
from pathlib import Path

import processes
from desktop import start_keyring

SYSTEM_BUS = """<busconfig>
    <listen>unix:tmpdir=/tmp</listen>
    <policy context="default">
        <allow eavesdrop="true"/><allow send_destination="*" eavesdrop="true"/><allow own="*"/>
    </policy>
</busconfig>"""

# A switch counts when it has stopped moving. And a program that starts quickly never hears that somebody wants to read its
# widgets, unless that is known from the beginning.
SETTINGS = "[org/gnome/desktop/interface]\nenable-animations=false\ntoolkit-accessibility=true\n"

# Mouse and keyboard are GNOME's own: those of a program would put up the sign that somebody controls this desktop.
PREPARE = """
    const {Clutter, GLib} = imports.gi;
    const seat = Clutter.get_default_backend().get_default_seat();
    const mouse = seat.create_virtual_device(Clutter.InputDeviceType.POINTER_DEVICE);
    const keyboard = seat.create_virtual_device(Clutter.InputDeviceType.KEYBOARD_DEVICE);
    const now = () => GLib.get_monotonic_time();
    global.user = {
        point: (x, y) => mouse.notify_absolute_motion(now(), x, y),
        hold: (button) => mouse.notify_button(now(), button, Clutter.ButtonState.PRESSED),
        letGo: (button) => mouse.notify_button(now(), button, Clutter.ButtonState.RELEASED),
        holdKey: (name) => keyboard.notify_keyval(now(), Clutter[`KEY_${name}`], Clutter.KeyState.PRESSED),
        letKeyGo: (name) => keyboard.notify_keyval(now(), Clutter[`KEY_${name}`], Clutter.KeyState.RELEASED),
    };
    Main.messageTray.bannerBlocked = true;
    Main.overview.hide();"""

WINDOWS = "global.get_window_actors().map((actor) => actor.meta_window)"


class Gnome:
    """There until `close()`. `environment` is what programs need to find it.

    The names are those of `Desktop`, but windows are those of all programs, whether they know X or not, and what the user
    does with mouse and keys works for GNOME's own questions, too. `home` is his folder."""

    def __init__(self, monitors=("1920x1080",)):
        """The monitors stand side by side. The largest is the first one and the primary one. All should be equally high:
        a question can reach beyond a lower one."""
        self._running = contextlib.ExitStack()
        try:
            folder = Path(tempfile.mkdtemp(prefix="gnome"))
            self._running.callback(shutil.rmtree, folder, ignore_errors=True)  # some programs end only with their bus
            self.home, runtime = folder / "home", folder / "run"
            for private in (self.home, runtime):
                private.mkdir(mode=0o700)
            self.environment = {"XDG_RUNTIME_DIR": str(runtime), "XDG_CURRENT_DESKTOP": "GNOME",
                                "XDG_SESSION_TYPE": "wayland", "GSETTINGS_BACKEND": "keyfile"}
            settings = self.home / ".config/glib-2.0/settings/keyfile"
            settings.parent.mkdir(parents=True)
            settings.write_text(SETTINGS)
            (folder / "system.conf").write_text(SYSTEM_BUS)
            self._start_bus("SYSTEM", f"--config-file={folder}/system.conf")
            self._start_bus("SESSION", "--session")
            self.start("pipewire")
            processes.wait_until((runtime / "pipewire-0").exists, "PipeWire is there")
            self.start("wireplumber")
            start_keyring(self, self._running, self.home)  # before the bus starts one that is locked
            self._start_shell(monitors)
        except BaseException:
            self.close()
            raise

    def close(self):
        self._running.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def start(self, *command, **how):
        """A program that runs until the end, at the latest."""
        program = processes.start(command, env=self._variables(), stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL,
                                  **how)
        self._running.callback(processes.stop, program)
        return program

    def run(self, *command):
        """What the command prints: "" when it fails."""
        return subprocess.run(command, env=self._variables(), text=True, stdout=subprocess.PIPE,
                              stderr=subprocess.DEVNULL).stdout.strip()

    def evaluate(self, script):
        """GNOME runs it in itself. Returns the value of its last expression."""
        answer = self._call("org.gnome.Shell", "Eval", json.dumps(script, ensure_ascii=False))
        value = re.fullmatch(r"\(true, (.*)\)", answer)
        if not value:
            raise RuntimeError(f"GNOME says: {answer}")
        value = ast.literal_eval(value[1])
        return json.loads(value) if value else None

    def visible_window(self, title):
        """The id of the window with exactly this title, None while there is none, it has no place yet, or it is minimised."""
        return self.evaluate(f"{WINDOWS}.find((window) => window.title?.match({json.dumps(f'^({title})$')}) && "
                             "window.get_compositor_private().visible && window.get_frame_rect().width)?.get_id()")

    def wait_for_window(self, title):
        return processes.wait_until(lambda: self.visible_window(title), f"a window titled {title}")

    def place_of(self, window):
        """Left, top, width and height, in pixels of the screen. All 0 when the window has just gone."""
        return tuple(self.evaluate(f"""{{
            const place = {WINDOWS}.find((window) => window.get_id() == {window})?.get_frame_rect();
            place ? [place.x, place.y, place.width, place.height] : [0, 0, 0, 0] }}"""))

    def move_window(self, window, left, top):
        self.evaluate(f"{WINDOWS}.find((window) => window.get_id() == {window}).move_frame(true, {left}, {top})")

    def activate(self, window):
        """Brings it to the front, and gives it the keyboard."""
        self.evaluate(f"{WINDOWS}.find((window) => window.get_id() == {window}).activate(global.get_current_time())")
        processes.wait_until(lambda: self.active_window() == window, "the window has the keyboard")

    def active_window(self):
        return self.evaluate("global.display.focus_window?.get_id()")

    def click(self, window, x, y, button=1):
        """`x` counts from the right edge and `y` from the lower one when they are negative."""
        left, top, width, height = self.place_of(window)
        self.click_at(left + x % width, top + y % height, button)

    def click_at(self, x, y, button=1):
        self.evaluate(f"global.user.point({x}, {y}), global.user.hold({button}), global.user.letGo({button})")

    def sweep(self, left, top, right, bottom):
        """Holds the mouse button from one point of the screen to the other."""
        self.evaluate(f"global.user.point({left}, {top}), global.user.hold(1)")
        self.evaluate(f"global.user.point({(left + right) // 2}, {bottom})")
        self.evaluate(f"global.user.point({right}, {bottom}), global.user.letGo(1)")

    def press(self, *names):
        """Keys, all together, as X names them."""
        for name in names:
            self.evaluate(f"global.user.holdKey('{name}')")
        time.sleep(0.05)  # GNOME takes Shift for what it is when it gets to the key, not when the key was pressed
        for name in reversed(names):
            self.evaluate(f"global.user.letKeyGo('{name}')")

    def take_picture(self, file):
        self._call("org.gnome.Shell.Screenshot", "Screenshot", "false", "false", str(file))

    def colours_at(self, *points):
        """What the screen shows there, each as red, green and blue."""
        return [self._colour_at(*point) for point in points]

    # ---- What GNOME asks its user about sharing, and what he can do about it

    def answer_sharing(self, answer, control=True):
        """Waits for the question whether a program may see all monitors, and control them, too."""
        question = self.wait_for_window("Remote desktop")
        # For a moment GNOME gives clicks to the window beneath, which then comes to the front.
        processes.wait_until(lambda: self._window_under(question) == question, "the question takes clicks")
        if answer:
            further = self.evaluate("Main.layoutManager.monitors.length") - 1  # the first one is checked
            for monitor in range(further):
                self.click(question, 260, 192 + 55 * monitor)
            if control:
                self._switch_on(question, -70, 223 + 55 * further)
        self.click(question, -48 if answer else 50, 22)
        processes.wait_until(lambda: self.visible_window("Remote desktop") != question, "the question has gone")

    def answer_picture(self, answer):
        """Waits for the question whether programs may take pictures of the screen. GNOME never asks again."""
        processes.wait_until(lambda: self.evaluate("Main.modalCount"), "GNOME asks")
        for key in ["Right", "Return"] if answer else ["Escape"]:
            self.press(key)
        processes.wait_until(lambda: not self.evaluate("Main.modalCount"), "the question has gone")

    def forget_picture(self):
        """What he has answered to that."""
        self._call("org.freedesktop.impl.portal.PermissionStore", "Delete", "screenshot", "screenshot")

    def is_shared(self):
        """Whether the orange sign in the top bar says so. It stays for five seconds at least."""
        return self.evaluate("Main.panel.statusArea.screenSharing.visible")

    def stop_sharing(self):
        """By a click on that sign."""
        self.click_at(*self.evaluate("""{
            const sign = Main.panel.statusArea.screenSharing, [x, y] = sign.get_transformed_position();
            [x + sign.width / 2, y + sign.height / 2] }"""))

    def lock(self):
        """What the lock does to programs that share the desktop; the screen stays as it is."""
        self.evaluate("global.backend.get_remote_access_controller().inhibit_remote_access()")

    def unlock(self):
        self.evaluate("global.backend.get_remote_access_controller().uninhibit_remote_access()")

    def kill(self, name):
        """The program that has this name on the bus."""
        answer = self._call("org.freedesktop.DBus", "GetConnectionUnixProcessID", name)
        os.kill(int(re.search(r"uint32 (\d+)", answer)[1]), signal.SIGKILL)

    def lose_portal(self, name="org.freedesktop.portal.Desktop"):
        """For good: it doesn't start any more. Or another service that has this name on the bus."""
        self._call("org.freedesktop.DBus", "StartServiceByName", name, "0")  # else it may just be starting
        services = Path(self.environment["XDG_RUNTIME_DIR"], "dbus-1/services")
        services.mkdir(parents=True, exist_ok=True)
        (services / f"{name}.service").write_text(f"[D-BUS Service]\nName={name}\nExec=/bin/false\n")
        self._call("org.freedesktop.DBus", "ReloadConfig")
        self.kill(name)

    # ----

    def _window_under(self, window):
        """The one that a click in the middle of this window would reach."""
        left, top, width, height = self.place_of(window)
        return self.evaluate(f"""{{
            const {{Clutter}} = imports.gi;
            let actor = global.stage.get_actor_at_pos(Clutter.PickMode.REACTIVE, {left + width // 2}, {top + height // 2});
            while (actor && !actor.meta_window)
                actor = actor.get_parent();
            actor?.meta_window.get_id() }}""")

    def _switch_on(self, window, x, y):
        """It counts only once it is blue."""
        self.click(window, x, y)
        left, top, width, _ = self.place_of(window)
        def is_on():
            red, _, blue = self._colour_at(left + width + x - 15, top + y)
            return blue > red + 100
        processes.wait_until(is_on, "the switch is on")

    def _variables(self):
        """Of GNOME and the user's own programs; ours have a home of their own."""
        return {name: value for name, value in os.environ.items() if name not in ("DISPLAY", "WAYLAND_DISPLAY")} | {
            "HOME": str(self.home)} | self.environment

    def _start_bus(self, name, *options):
        bus = processes.start(["dbus-daemon", "--nofork", "--print-address=1", *options], env=self._variables(),
                              stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self._running.callback(processes.stop, bus)
        self._running.callback(bus.stdout.close)
        self.environment[f"DBUS_{name}_BUS_ADDRESS"] = processes.read_line(bus.stdout.fileno())

    def _start_shell(self, monitors):
        # Where no X server has run before, GNOME makes a folder for their sockets, and wants all users to write there.
        self.start("gnome-shell", "--headless", "--wayland", "--unsafe-mode",
                   *(option for size in monitors for option in ("--virtual-monitor", size)), umask=0)
        processes.wait_until(lambda: self._call(
            "org.gnome.Shell", "Eval", "Main.layoutManager._startingUp === false") == "(true, 'true')", "GNOME is up", 60)
        names = "DISPLAY", "WAYLAND_DISPLAY", "XAUTHORITY"
        self.environment |= {name: self.evaluate(f"imports.gi.GLib.getenv('{name}')") for name in names}
        # Whom the bus starts from now on finds the screen.
        self.run("dbus-update-activation-environment", *names)
        self.evaluate(PREPARE)

    def _call(self, interface, method, *arguments):
        return self.run("gdbus", "call", "--session", "--dest", interface, "--object-path",
                        f"/{interface.replace('.', '/')}", "--method", f"{interface}.{method}", *arguments)

    def _colour_at(self, x, y):
        file = self.home.with_name("point.png")
        self._call("org.gnome.Shell.Screenshot", "ScreenshotArea", str(x), str(y), "1", "1", "false", str(file))
        picture = file.read_bytes()
        pixels = zlib.decompressobj().decompress(picture[picture.index(b"IDAT") + 4:])
        return tuple(pixels[1:4])  # behind the row's filter, which changes nothing in the first pixel
