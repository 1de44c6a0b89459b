"""A virtual desktop: a screen with a window manager, a tray, a session bus and an unlocked keyring of its own."""

import contextlib
import ctypes
import os
import re
import select
import socket
import struct
import subprocess
import tempfile
import time

import processes

KEYRING_PASSWORD = "password"


def start_keyring(desktop, running, home):
    """An unlocked one, which runs until `running` ends. Returns the folder by which it can be controlled."""
    control = f"{home}/keyring"
    keyring = processes.start(
        ["gnome-keyring-daemon", "--foreground", "--unlock", "--components=secrets", "--control-directory", control],
        stdin=subprocess.PIPE, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL,
        env=os.environ | desktop.environment | {"HOME": str(home)})
    running.callback(processes.stop, keyring)
    with keyring.stdin:
        keyring.stdin.write(KEYRING_PASSWORD.encode())
    processes.wait_until(lambda: "true" in desktop.run(
        "dbus-send", "--session", "--print-reply", "--dest=org.freedesktop.DBus", "/",
        "org.freedesktop.DBus.NameHasOwner", "string:org.freedesktop.secrets"), "the keyring is open")
    return control


class Desktop:
    """There until `close()`. `environment` is what programs need to find it."""

    def __init__(self, size="1920x1200", tray=True, scale=1, monitors=1, compositor=False):
        """Two monitors stand side by side, each with one half of the screen."""
        self._running = contextlib.ExitStack()
        try:
            home = self._running.enter_context(tempfile.TemporaryDirectory(prefix="desktop"))
            # Without -noreset the screen refuses everybody for a moment whenever its only client has left.
            number = self._start("Xvfb", "-displayfd", "1", "-noreset", "-screen", "0", f"{size}x24", "-nolisten", "tcp")
            self.environment = {"DISPLAY": f":{number}", "QT_QPA_PLATFORM": "xcb"}
            # Starts the keyring's password window, for which it must know the screen.
            self.environment["DBUS_SESSION_BUS_ADDRESS"] = self._start(
                "dbus-daemon", "--session", "--nofork", "--print-address=1", env=os.environ | self.environment)
            self.run("xprop", "-root", "-f", "RESOURCE_MANAGER", "8s", "-set", "RESOURCE_MANAGER",
                     f"Xft.dpi:\t{scale * 96:.0f}\n")
            if monitors == 2:
                width, height = map(int, size.split("x"))
                for name, left, output in (("left", 0, "screen"), ("right", width // 2, "none")):
                    self.run("xrandr", "--setmonitor", name, f"{width // 2}/200x{height}/250+{left}+0", output)
            self._start_window_manager(home, tray)
            if compositor:
                self._start_compositor()
            self._keyring_control = start_keyring(self, self._running, home)
        except BaseException:
            self.close()
            raise

    def close(self):
        self._running.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def run(self, *command):
        """What the command prints: "" when it fails, as xdotool does when it finds no window."""
        return subprocess.run(command, env=os.environ | self.environment, text=True, stdout=subprocess.PIPE,
                              stderr=subprocess.DEVNULL).stdout.strip()

    def change_size(self, width, height):
        """Of the one monitor, as when another takes its place."""
        timing = f"0 {width} {width} {width} {width} {height} {height} {height} {height}"
        self.run("xrandr", "--newmode", "other", *timing.split())
        self.run("xrandr", "--addmode", "screen", "other")
        self.run("xrandr", "--output", "screen", "--mode", "other")

    def visible_window(self, title):
        """The id of the window with exactly this title, "" while there is none or it is hidden or minimised."""
        return self.run("xdotool", "search", "--onlyvisible", "--name", f"^{title}$")

    def wait_for_window(self, title):
        return processes.wait_until(lambda: self.visible_window(title), f"a window titled {title}")

    def active_window(self):
        return self.run("xdotool", "getactivewindow")

    def visible_windows_of(self, program):
        """The ids of all that the program shows: windows, menus, and its icon in the tray."""
        return set(self.run("xdotool", "search", "--onlyvisible", "--class", f"^{program}$").split())

    def place_of(self, window):
        """Left, top, width and height, in pixels of the screen. All 0 when the window has just gone."""
        place = dict(re.findall(r"(\w+)=(\d+|-\d+)", self.run("xdotool", "getwindowgeometry", "--shell", window)))
        return tuple(int(place.get(name, 0)) for name in ("X", "Y", "WIDTH", "HEIGHT"))

    def record_movements(self, window, file):
        """The file grows whenever the window moves, also when it is back a moment later."""
        with open(file, "wb") as output:
            recorder = processes.start(["stdbuf", "-oL", "xev", "-id", window, "-event", "structure"],
                                       stdout=output, stderr=subprocess.DEVNULL, env=os.environ | self.environment)
        self._running.callback(processes.stop, recorder)

    def is_anything_held(self):
        """Whether a button of the mouse is down, or a key like Shift."""
        x11 = ctypes.CDLL("libX11.so.6")
        x11.XOpenDisplay.restype = ctypes.c_void_p
        display = ctypes.c_void_p(x11.XOpenDisplay(self.environment["DISPLAY"].encode()))
        x11.XDefaultRootWindow.restype = ctypes.c_ulong
        root, answers = ctypes.c_ulong(x11.XDefaultRootWindow(display)), (ctypes.c_ulong * 7)()
        x11.XQueryPointer(display, root, *(ctypes.byref(answers, i * ctypes.sizeof(ctypes.c_ulong)) for i in range(7)))
        x11.XCloseDisplay(display)
        return answers[6] != 0

    def drag(self, window, x, y, right, down):
        """Holds this point of the window with the real mouse until the window has followed it by `right` and `down`."""
        place = self.place_of(window)
        one_right, one_down = (right > 0) - (right < 0), (down > 0) - (down < 0)

        def followed():
            return max(abs(now - before) for now, before in zip(self.place_of(window), place))

        def move_mouse(right, down):
            self.run("xdotool", "mousemove_relative", "--", str(right), str(down), "sleep", "0.05")
            return followed()

        def catch_up():
            """How far the window has followed, once it stands still."""
            before, now = None, followed()
            while now != before:
                time.sleep(0.2)
                before, now = now, followed()
            return now

        self.run("xdotool", "mousemove", "--window", window, str(x % place[2]), str(y % place[3]),
                 "sleep", "0.1", "mousedown", "1")
        try:
            processes.wait_until(lambda: move_mouse(one_right, one_down), "the window follows the mouse")
            steps = catch_up()
            move_mouse(right - steps * one_right, down - steps * one_down)
            # On a busy desktop it may have been on its way still.
            if rest := max(abs(right), abs(down)) - catch_up():
                move_mouse(rest * one_right, rest * one_down)
        finally:
            self.run("xdotool", "mouseup", "1")

    def click(self, window, x, y, button=1, times=1):
        """`x` counts from the right edge and `y` from the lower one when they are negative."""
        _, _, width, height = self.place_of(window)
        self.run("xdotool", "mousemove", "--window", window, str(x % width), str(y % height),
                 "click", "--repeat", str(times), "--delay", "80", str(button))

    @contextlib.contextmanager
    def dragged_files(self, program, files, window):
        """Another program's window, that of `file_window`, lends them: the mouse holds them over the right half of this
        one, and lets go at the end."""
        lender = processes.start([program, *files], stdout=subprocess.PIPE, stderr=subprocess.DEVNULL,
                                 env=os.environ | self.environment)
        self._running.callback(lender.stdout.close)
        self._running.callback(processes.stop, lender)
        other = self.wait_for_window("Files")
        self.run("xdotool", "windowmove", "--sync", other, "20", "900")
        x, y, width, height = self.place_of(window)
        self.run("xdotool", "mousemove", "--window", other, "100", "100", "mousedown", "1",
                 "mousemove_relative", "20", "0", "sleep", "0.2", "mousemove", str(x + width * 3 // 4), str(y + height // 2))
        # Where the mouse goes, each movement is answered with what the window said to the one before.
        def are_taken():
            self.run("xdotool", "mousemove_relative", "2", "2", "sleep", "0.1")
            return select.select([lender.stdout], [], [], 0)[0]
        processes.wait_until(are_taken, "the window takes the files")
        yield
        self.run("xdotool", "mouseup", "1")
        processes.wait_until(lambda: not self.visible_window("Files"), "they are dropped")

    def sweep(self, left, top, right, bottom):
        """Holds the mouse button from one point of the screen to the other."""
        self.run("xdotool", "mousemove", str(left), str(top), "mousedown", "1",
                 "mousemove", str((left + right) // 2), str(bottom), "mousemove", str(right), str(bottom), "mouseup", "1")

    def take_picture(self, file, window=None):
        """Of the window with its frame, else of the whole screen."""
        if window:
            self.run("xdotool", "windowactivate", "--sync", window)
        self.run("scrot", "--overwrite", *(["--focused", "--border"] if window else []), str(file))

    def colours_at(self, *points):
        """What the screen shows there, each as red, green and blue."""
        with tempfile.NamedTemporaryFile(suffix=".ppm") as picture:
            self.take_picture(picture.name)
            _, _, size, _, pixels = picture.read().split(b"\n", 4)  # after a comment
        width = int(size.split()[0])
        return [tuple(pixels[3 * (y * width + x):][:3]) for x, y in points]

    def lock_keyring(self):
        """Whoever needs it from now on makes it ask for its password."""
        self.run("dbus-send", "--session", "--print-reply", "--dest=org.freedesktop.secrets", "/org/freedesktop/secrets",
                 "org.freedesktop.Secret.Service.Lock", "array:objpath:/org/freedesktop/secrets/collection/login")

    def unlock_keyring(self):
        """As the screen lock does, which knows the password."""
        unlock, password = 1, KEYRING_PASSWORD.encode()
        body = struct.pack(">II", unlock, len(password)) + password
        with socket.socket(socket.AF_UNIX) as keyring:
            keyring.connect(f"{self._keyring_control}/control")
            keyring.sendall(b"\0" + struct.pack(">I", 4 + len(body)) + body)
            keyring.recv(8)

    def is_in_keyring(self, name):
        """Whether programs keep something there by this name."""
        return "/" in self.run(
            "gdbus", "call", "--session", "--dest", "org.freedesktop.secrets", "--object-path", "/org/freedesktop/secrets",
            "--method", "org.freedesktop.Secret.Service.SearchItems", str({"name": name}))

    def answer_keyring(self, *keys):
        """Waits for the keyring's question and presses these keys, as xdotool names them. One that has only just come may
        not hear them all: they are pressed again while it stays."""
        def find_question():
            return self.run("xdotool", "search", "--onlyvisible", "--class", "gcr-prompter")

        def is_answered():
            self.run("xdotool", "windowactivate", "--sync", find_question(), "key", *keys, "sleep", "1")
            return not find_question()

        processes.wait_until(find_question, "the keyring asks")
        processes.wait_until(is_answered, "it has its answer")

    def _start(self, *command, **how):
        """Starts a server that prints where it is, and returns that."""
        process = processes.start(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, **how)
        self._running.callback(processes.stop, process)
        self._running.callback(process.stdout.close)
        return processes.read_line(process.stdout.fileno())

    def _start_window_manager(self, home, tray):
        with open(os.path.join(home, "preferences"), "w") as preferences:
            preferences.write('Theme="CrystalBlue/default.theme"\n'
                              f"ShowTaskBar={int(tray)}\nTaskBarShowTray=1\nTaskBarShowCPUStatus=0\n"
                              "TaskBarShowNetStatus=0\n"
                              "SnapMove=0\nEdgeResistance=0\n")  # windows go exactly where the mouse takes them
        manager = processes.start(
            ["icewm"], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL,
            env=os.environ | self.environment | {"HOME": home, "ICEWM_PRIVCFG": home})
        self._running.callback(processes.stop, manager)
        processes.wait_until(lambda: "0x" in self.run("xprop", "-root", "_NET_SUPPORTING_WM_CHECK"), "icewm is up")

    def _start_compositor(self):
        compositor = processes.start(["picom", "--backend", "xrender", "--config", os.devnull],
                                     stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, env=os.environ | self.environment)
        self._running.callback(processes.stop, compositor)
