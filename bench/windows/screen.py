"""What can be seen on a desktop's screen, and when: for times that end with a picture."""

import ctypes
import time

ALL_PLANES = ctypes.c_ulong(-1)
Z_PIXMAP = 2


class Screen:
    def __init__(self, desktop):
        self._x = ctypes.CDLL("libX11.so.6")
        for name, result in (("XOpenDisplay", ctypes.c_void_p), ("XDefaultRootWindow", ctypes.c_ulong),
                             ("XGetImage", ctypes.c_void_p), ("XGetPixel", ctypes.c_ulong)):
            getattr(self._x, name).restype = result
        self._display = ctypes.c_void_p(self._x.XOpenDisplay(desktop.environment["DISPLAY"].encode()))
        self._root = ctypes.c_ulong(self._x.XDefaultRootWindow(self._display))

    def colour_at(self, x, y):
        """As 0xRRGGBB."""
        image = ctypes.c_void_p(
            self._x.XGetImage(self._display, self._root, x, y, 1, 1, ALL_PLANES, Z_PIXMAP))
        colour = self._x.XGetPixel(image, 0, 0)
        self._x.XDestroyImage(image)
        return colour & 0xFFFFFF

    def wait_until(self, is_seen, x, y, patience=30):
        """The time at which `is_seen(colour)` first holds there, as `time.monotonic()` counts."""
        end = time.monotonic() + patience
        while not is_seen(self.colour_at(x, y)):
            if time.monotonic() > end:
                raise TimeoutError(f"the colour at {x}, {y} stays {self.colour_at(x, y):06x}")
            time.sleep(0.0005)
        return time.monotonic()
