"""What somebody does to a PC from afar."""

import json
import subprocess
import time

import processes

KEYS = {"A": 0x04, "C": 0x06, "V": 0x19, "1": 0x1E, "Enter": 0x28, "Backspace": 0x2A, "Tab": 0x2B, "End": 0x4D, "Ctrl": 0xE0, "Shift": 0xE1,
        "Alt": 0xE2}
EDGE = 65535  # of all displays together, which is how places are counted


class Hands:
    """Whoever derives from it passes the events on, by `do(*events)`, and knows the `size` of the whole desktop."""

    def type(self, text):
        return self.do({"t": "text", "text": text})

    def press(self, *names):
        """All together."""
        self.do(*(self.key(name, True) for name in names), *(self.key(name, False) for name in reversed(names)))

    def hold(self, name):
        self.do(self.key(name, True))

    def point(self, place):
        self.do({"t": "mm", **self._position(place)})

    def click(self, place):
        self.drag(place)

    def drag(self, start, *others):
        self.grab(start, *others)
        self.do({"t": "mb", "btn": 0, "down": False, **self._position((start, *others)[-1])})

    def grab(self, start, *others):
        """And doesn't let go."""
        self.do({"t": "mb", "btn": 0, "down": True, **self._position(start)},
                *({"t": "mm", **self._position(other)} for other in others))

    def turn_wheel(self, place, clicks):
        self.do({"t": "mw", "dy": 120 * clicks, **self._position(place)})

    @staticmethod
    def key(name, down):
        return {"t": "kb", "hid": KEYS[name], "down": down}

    def _position(self, place):
        return {axis: round(distance * EDGE / (length - 1)) for axis, distance, length in zip("xy", place, self.size)}


class LocalHands(Hands):
    """Those of somebody on this desktop, where `program`, which is `controlled_input`, moves them."""

    def __init__(self, program, environment, size):
        self.size = size
        self._program = processes.start([program], env=environment, stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        processes.read_line(self._program.stdout.fileno())

    def do(self, *events):
        """False when nothing of it has reached the desktop."""
        self._program.stdin.write(json.dumps({"events": events}).encode() + b"\n")
        self._program.stdin.flush()
        has_reached = processes.read_line(self._program.stdout.fileno(), 60) == "1"
        time.sleep(0.3)  # programs select, scroll and copy when they draw; nobody goes on before
        return has_reached

    def close(self):
        with self._program:
            self._program.stdin.close()
