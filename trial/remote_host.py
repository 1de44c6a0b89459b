"""A colleague's PC, as far as remote control can tell: it shows a short clip in place of a screen, offers a file, and takes
what is offered. In a direct room, /api/comm/startremotecontrol {"channelCode"} makes the other person show theirs. Somebody
who is signed in has a real one: its secret, "hostNonce", is for a message to that person. For the other way round there is
/api/comm/showremotescreen.

Tests find the last one at `organisation.remote_control.host`, or make a `RemoteHost` by themselves.
"""

import asyncio
import json
import struct
import time
from pathlib import Path

from trial.relay import END, EVENT
from trial.remote_control import HOST, VIEWER
from trial.remote_party import Party

PICTURE, KEY_FRAME_REQUEST = 0x5210, 0x5212
CLIP = Path(__file__).with_name("remote_host.h264")
WIDTH, HEIGHT, RATE = 1280, 720, 15
H264, KEY_FRAME, DELTA_FRAME, HAS_CONFIGURATION = 1, 1, 2, 2
FIRST_FILE = {"시험 일정.csv": "날짜,시험,담당\n5월 12일,배터리 수명,이두리\n5월 14일,충전 속도,김하나\n".encode()}


def join(organisation):
    backend, rooms = organisation.remote_control, organisation.rooms

    def find_room(person, body):
        room = rooms.by_code[body["channelCode"]]
        colleague_id, = (user_id for user_id in room.members if user_id != person.user_id)
        return room, colleague_id

    def describe(secrets):
        return {"viewerNonce": secrets[VIEWER], "hostNonce": secrets[HOST]}

    def start(person, body):
        room, colleague_id = find_room(person, body)
        secrets = backend.found(person.user_id, colleague_id)
        if organisation.kel.is_signed_in(colleague_id):
            return describe(secrets)

        def thank(files):
            rooms.send(room, colleague_id, f"{', '.join(files)} 잘 받았어요. 감사합니다!")
        backend.host = RemoteHost(organisation, secrets[HOST], thank, FIRST_FILE)
        return {"viewerNonce": secrets[VIEWER]}

    def show(person, body):
        _, colleague_id = find_room(person, body)
        return describe(backend.found(colleague_id, person.user_id))

    organisation.rest.serve("/api/comm/startremotecontrol", start)
    organisation.rest.serve("/api/comm/showremotescreen", show)


class RemoteHost(Party):
    def __init__(self, organisation, secret, on_files=lambda files: None, first_file=None):
        self._first_file = first_file
        self._player = None
        self._must_begin_anew = False  # with a picture that stands for itself
        super().__init__(organisation, secret, on_files)

    async def on_line(self, channel):
        if channel == "media" and not self._player:
            self._player = asyncio.create_task(self._play())
        if channel == "file" and self._first_file:
            await self.files.offer(self._first_file)
            self._first_file = None

    async def on_frame(self, channel, command, frame_id, body):
        if command == KEY_FRAME_REQUEST:
            self._must_begin_anew = True
        elif command == EVENT and json.loads(body)["event"] == "lastViewerLeft":
            await self.send("ctrl", END, 1, {"reason": "hostEnded"})

    async def _play(self):
        sequence = 0
        while not self.is_over:
            self._must_begin_anew = False
            for number, picture in enumerate(read_clip()):
                kind, flags = (KEY_FRAME, HAS_CONFIGURATION) if number == 0 else (DELTA_FRAME, 0)
                head = struct.pack(">BBBxIQHH", H264, kind, flags, sequence, time.monotonic_ns() // 1000, WIDTH, HEIGHT)
                await self.send("media", PICTURE, sequence, head + picture)
                sequence += 1
                await asyncio.sleep(1 / RATE)
                if self._must_begin_anew or self.is_over:
                    break


def read_clip():
    """Its pictures. Only the first stands for itself."""
    delimiter = b"\0\0\0\1\x09"
    return [delimiter + picture for picture in CLIP.read_bytes().split(delimiter)[1:]]
