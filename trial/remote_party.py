"""Somebody who takes part in a remote-control session, as programs do: over the network, with a secret from the backend."""

import asyncio
import contextlib
import json
import ssl
import urllib.request

from trial.relay import END, HELLO, OVER
from trial.relay_lines import Line
from trial.remote_files import FileTransfer


class Party:
    """Comes back whenever a line breaks, until the session is over. All on the relay's event loop."""

    features = {"ctrl": ["input", "clipboard", "orderedControllerRelease"], "media": [], "file": ["fileTransfer"]}

    def __init__(self, organisation, secret, on_files=lambda files: None):
        self._backend, self._secret = organisation.web.address, secret
        self._trust = ssl.create_default_context(cafile=organisation.authority.certificate)
        self._loop = organisation.relay
        self.lines = {}  # those that stand, by channel
        self.is_over = False
        self.files = FileTransfer(lambda *frame: self.send("file", *frame), on_files)
        self._loop.spawn(self._take_part())

    def offer_files(self, files, **how):
        """Any other thread."""
        self._loop.run(self.files.offer(files, **how))

    def end(self):
        self._loop.run(self.send("ctrl", END, 1, {"reason": f"{self.session['session']['role']}Ended"}))

    async def send(self, channel, command, frame_id, body):
        """Lost while the channel has no line."""
        if channel in self.lines:
            with contextlib.suppress(OSError):
                await self.lines[channel].send(command, frame_id, body)

    async def on_frame(self, channel, command, frame_id, body):
        """Of the channels for commands and pictures."""

    async def on_line(self, channel):
        """It stands, for the first time or again."""

    async def _take_part(self):
        self.session = await asyncio.to_thread(self._exchange_secret)
        await asyncio.gather(*map(self._keep_line, self.features))

    def _exchange_secret(self):
        body = json.dumps({"nonce": self._secret, "appVersion": "1.0.0"}).encode()
        request = urllib.request.Request(f"{self._backend}/api/remote/exchange", body)
        with urllib.request.urlopen(request, context=self._trust) as answer:
            return json.load(answer)

    async def _keep_line(self, channel):
        while not self.is_over:
            try:
                await self._talk(channel)
            except (OSError, asyncio.IncompleteReadError):
                await asyncio.sleep(0.2)
            finally:
                self.lines.pop(channel, None)
            if channel == "file":
                self.files.lose()

    async def _talk(self, channel):
        place = self.session["relay"]["tcp"]
        line = Line(*await asyncio.open_connection(place["host"], place["port"], ssl=self._trust, limit=1 << 20))
        try:
            await line.send(HELLO, 1, {"v": 1, "minV": 1, "maxV": 1, "channel": channel, "mediaTypes": [1],
                                       "features": self.features[channel], "token": self.session["sessionToken"]})
            _, _, answer = await line.receive()
            error = json.loads(answer)["errorCode"]
            self.is_over = error == OVER
            if error:
                raise ConnectionRefusedError
            self.lines[channel] = line
            await self.on_line(channel)
            while not self.is_over:
                await self._take_frame(channel, *await line.receive())
        finally:
            line.close()

    async def _take_frame(self, channel, command, frame_id, body):
        if channel == "file" and command != HELLO:
            await self.files.take_frame(command, body)
        elif command == END:
            self.is_over = True
        elif command != HELLO:
            await self.on_frame(channel, command, frame_id, body)
