"""Somebody who sees and controls the PC that a program under test shows."""

import json
import os
import subprocess

import processes
from hands import Hands
from trial.remote_party import Party

PICTURE, KEY_FRAME_REQUEST, SHARE_SCOPE, INPUT, CLIPBOARD = 0x5210, 0x5212, 0x5213, 0x5220, 0x5221
HEADER = 20  # bytes before each picture
DECODER = f"{os.environ['MORVANE_BUILD']}/bin/picture_decoder"


class RemoteViewer(Party, Hands):
    """There until `close()`. Any thread but the relay's."""

    features = Party.features | {"ctrl": ["input", "specialInput", "shareScope", "clipboard", "orderedControllerRelease"]}

    def __init__(self, organisation, secret):
        self.pictures = 0  # so many have come
        self.scope = {}  # what the other PC says that it shows
        self.clipboard = []  # the texts that were copied there
        self._eyes = processes.start([DECODER], stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        super().__init__(organisation, secret)

    def close(self):
        self.is_over = True
        self._loop.run(self._close_eyes())

    @property
    def size(self):
        displays = self.scope["displays"]
        return [max(display[place] + display[length] for display in displays)
                for place, length in (("x", "width"), ("y", "height"))]

    def do(self, *events):
        self.tell(INPUT, {"events": events})

    def copy(self, text):
        self.tell(CLIPBOARD, {"kind": "text", "data": text})

    def choose_display(self, number):
        self.tell(SHARE_SCOPE, {"scope": "display", "displayId": number})

    def tell(self, command, message):
        self._loop.run(self.send("ctrl", command, 1, message))

    def get_picture_size(self):
        return tuple(map(int, self._ask("see").split()))

    def colours_at(self, *points):
        """What the picture shows there, each as red, green and blue."""
        _, _, *colours = map(int, self._ask("see", *(number for point in points for number in point)).split())
        return list(zip(*[iter(colours)] * 3))

    def take_picture(self, file):
        self._ask("save", file)

    async def on_line(self, channel):
        await self.send("ctrl", KEY_FRAME_REQUEST, 1, {})  # pictures went by while there was none

    async def on_frame(self, channel, command, frame_id, body):
        if command == PICTURE:
            self.pictures += 1
            unit = body[HEADER:]
            self._eyes.stdin.write(f"decode {len(unit)}\n".encode() + unit)
        elif command == SHARE_SCOPE:
            self.scope |= json.loads(body)
        elif command == CLIPBOARD:
            self.clipboard.append(json.loads(body)["data"])

    def _ask(self, *order):
        async def ask():  # on the relay's thread, which also brings the pictures
            self._eyes.stdin.write(" ".join(map(str, order)).encode() + b"\n")
            self._eyes.stdin.flush()
            return self._eyes.stdout.readline().decode()
        return self._loop.run(ask())

    async def _close_eyes(self):
        with self._eyes:
            self._eyes.stdin.close()
