"""How long people wait for the remote-control program: from the start of its process with a link to its painted window,
beside a bare program that shows an empty one."""

import contextlib
import ctypes
import os
import statistics
import subprocess
import tempfile
import time
from pathlib import Path

import processes
from desktop import Desktop

STARTS = 20
BIN = Path("build/release/bin")


class Screen:
    """One without a window manager: its colour changes when a window has painted itself, and not before."""

    def __init__(self):
        self._server = processes.start(["Xvfb", "-displayfd", "1", "-noreset", "-screen", "0", "1280x720x24"],
                                       stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.name = f":{processes.read_line(self._server.stdout.fileno())}"
        self._x = ctypes.CDLL("libX11.so.6")
        self._x.XOpenDisplay.restype = self._x.XGetImage.restype = ctypes.c_void_p
        self._display = ctypes.c_void_p(self._x.XOpenDisplay(self.name.encode()))
        self._x.XDefaultRootWindow.restype = ctypes.c_ulong
        self._root = ctypes.c_ulong(self._x.XDefaultRootWindow(self._display))

    def close(self):
        self._x.XCloseDisplay(self._display)
        self._server.stdout.close()
        processes.stop(self._server)

    def colour(self):
        middle, everything, by_pixel = (640, 360), ctypes.c_ulong(-1), 2
        image = self._x.XGetImage(self._display, self._root, *middle, 1, 1, everything, by_pixel)
        data = ctypes.cast(image + 16, ctypes.POINTER(ctypes.POINTER(ctypes.c_uint32)))  # after four numbers
        colour = data[0][0]
        self._x.XFree(data[0])
        self._x.XFree(ctypes.c_void_p(image))
        return colour


def time_start(command, environment, screen):
    empty = screen.colour()
    begin = time.monotonic()
    process = processes.start(command, env=environment)
    try:
        processes.wait_until(lambda: screen.colour() != empty, "the window has painted itself", pause=0.0002)
        return 1000 * (time.monotonic() - begin)
    finally:
        processes.stop(process)
        processes.wait_until(lambda: screen.colour() == empty, "the window is gone")


def measure():
    with tempfile.TemporaryDirectory() as home, Desktop() as desktop, contextlib.closing(Screen()) as screen:
        environment = os.environ | desktop.environment | {"DISPLAY": screen.name, "HOME": home, "XDG_RUNTIME_DIR": home}
        ours, theirs = [], []
        for _ in range(STARTS + 1):
            ours.append(time_start([BIN / "qz_remote", "qzremote://guest?code=123456"], environment, screen))
            theirs.append(time_start([BIN / "bare_window"], environment, screen))
        return ours[1:], theirs[1:]  # the first start registers the program


def main():
    ours, theirs = measure()
    print(f"From process start to the painted window, {STARTS} starts each, in ms")
    print(f"{'':24}{'median':>10}{'fastest':>10}{'slowest':>10}")
    for name, times in (("qz_remote", ours), ("bare Qt Widgets", theirs)):
        print(f"{name:24}{statistics.median(times):10.0f}{min(times):10.0f}{max(times):10.0f}")
    our_median, bare_median = statistics.median(ours), statistics.median(theirs)
    print("figure", "remote-start", f"{our_median:.1f}", f"{bare_median:.1f}", f"{our_median / bare_median:.3f}", sep="\t")


main()
