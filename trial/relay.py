"""The relay of remote control: it passes on what the two ends of a session say to each other, on a channel each for
commands ("ctrl"), pictures ("media") and files ("file").

Tests steer it over HTTPS:

    POST /trial/relay/drop              all lines break, and may come back at once
    POST /trial/relay/end_sessions      as when the organisation ends them
    POST /trial/relay/set_limits {"resume_seconds": 2, "place_seconds": 1}

and by the fault "relay", or "relay file" for one channel:

    silent              it accepts connections, and says nothing at all
    unknown authority   its certificate comes from nobody whom clients know
    other host          ... is for another host
    expired             ... has run out
    refuse 3            any code: a HELLO is refused with it
    mute                a HELLO isn't answered
    reads 100000        any number: so many bytes in a second; with 0 it reads nothing more
    split               each frame comes in two pieces

What it heard reads "HELLO viewer file", with "again" at its end when the client took up its place by a resume token.
"""

import asyncio
import base64
import contextlib
import functools
import json
import secrets
import time

from trial.certificates import Authority
from trial.event_loops import EventLoop, on_own_thread
from trial.relay_lines import Goodbye, Line, WebSocket, drop
from trial.remote_control import HOST, VIEWER
from trial.web import Answer

HELLO, EVENT, END, POLICY, SIGNAL = 0x5201, 0x5203, 0x5204, 0x5205, 0x5215
PASSED_ON = {"ctrl": {0x5207, *range(0x5211, 0x5223)}, "media": {0x5210}, "file": set(range(0x5230, 0x5236))}
OVER, NO_TOKEN = 2, 3  # why a HELLO is refused


def join(organisation):
    organisation.relay = relay = Relay(organisation)
    organisation.addresses["relay"] = f"localhost:{relay.port}"
    organisation.at_close.append(relay.stop)

    def serve(action):
        def answer(request):
            action(**json.loads(request.body or "{}"))
            return Answer(204)
        organisation.web.serve(f"/trial/relay/{action.__name__}", answer)

    for action in (relay.drop, relay.end_sessions, relay.set_limits):
        serve(action)


class Relay(EventLoop):
    def __init__(self, organisation):
        super().__init__()
        self._organisation = organisation
        self._ends = {}  # by the tokens that let them in: the end, the channel for a resume token, and until when
        self._open = set()
        self.set_limits()
        self._servers = [self.run(asyncio.start_server(functools.partial(self._serve, kind), "127.0.0.1", limit=1 << 20))
                         for kind in (Line, WebSocket)]
        self.port, self.web_port = (server.sockets[0].getsockname()[1] for server in self._servers)

    def set_limits(self, token_seconds=600, resume_seconds=120, place_seconds=300):
        self._token_seconds, self._resume_seconds, self._place_seconds = token_seconds, resume_seconds, place_seconds

    @on_own_thread
    def stop(self):
        for server in self._servers:
            server.close()
        self.drop()

    @on_own_thread
    def drop(self):
        for writer in self._open:
            drop(writer)

    def end_sessions(self):
        self.run(self._end_sessions())

    def admit(self, end):
        """The session token of this end."""
        return self._issue_token(end, None, self._token_seconds)

    def _issue_token(self, end, channel, seconds):
        expiry = int(time.time() + seconds)
        content = base64.urlsafe_b64encode(json.dumps({"exp": expiry}).encode()).decode().rstrip("=")
        token = f"r.{content}.{secrets.token_urlsafe(12)}"
        self._ends[token] = end, channel, expiry
        self._organisation.remote_control.secrets.append(token)
        return token

    async def _serve(self, kind, reader, writer):
        self._open.add(writer)
        fault = self._find_fault()
        try:
            if fault == "silent":
                await reader.read()
                return
            await self._start_tls(writer, fault)
            line = kind(reader, writer)
            await line.open()
            await self._welcome(line)
        except (OSError, asyncio.IncompleteReadError, Goodbye):
            pass  # the client has gone
        finally:
            self._open.remove(writer)
            if writer.transport:
                writer.close()

    async def _start_tls(self, writer, fault):
        try:
            await writer.start_tls(self._choose_certificate(fault))
        except AttributeError as error:  # so Python says that the client has gone meanwhile
            raise ConnectionResetError from error

    @functools.cache
    def _choose_certificate(self, fault):
        if fault == "unknown authority":
            return Authority(self._organisation.folder / "stranger").server_context()
        how = {"other host": {"hosts": ["DNS:elsewhere.example"]}, "expired": {"days": -1}}.get(fault, {})
        return self._organisation.authority.server_context(name="relay", **how)

    async def _welcome(self, line):
        _, frame_id, body = await line.receive()
        hello = json.loads(body)
        channel, fault = hello["channel"], self._find_fault(hello["channel"])
        if fault == "mute":
            await line.receive()
        end, error = self._find_end(hello)
        if fault.startswith("refuse"):
            error = int(fault.split()[1])
        if error:
            await line.send(HELLO, frame_id, {"errorCode": error})
            return
        if "resume" in hello:
            del self._ends[hello["resume"]["resumeToken"]]  # it has served
        self._organisation.heard.append(f"HELLO {end.role} {channel}{' again' if 'resume' in hello else ''}")
        line.pause = 0.02 if fault == "split" else 0
        await self._take_place(end, channel, line, frame_id, hello["features"])
        renewal = asyncio.create_task(self._renew_resume_token(end, channel, line))
        try:
            await self._listen(end, channel, line)
        except Goodbye:
            await self._give_up_place(end, channel, line)
            raise
        finally:
            renewal.cancel()
            self.loop.call_later(self._place_seconds, lambda: asyncio.create_task(self._give_up_place(end, channel, line)))

    def _find_end(self, hello):
        """Whose HELLO this is, or why it is refused."""
        token = hello["resume"]["resumeToken"] if "resume" in hello else hello["token"]
        end, channel, expiry = self._ends.get(token, (None, None, 0))
        if not end or channel not in (None, hello["channel"]) or expiry < time.time():
            return None, NO_TOKEN
        return end, OVER if end.session.is_over else 0

    async def _take_place(self, end, channel, line, frame_id, features):
        """Whoever had it before must go."""
        session, before = end.session, end.lines.get(channel)
        end.lines[channel] = line
        if before:
            before.drop()
        answer = {"errorCode": 0, "v": 1, "resume": self._make_resume_token(end, channel, 1)}
        if channel != "ctrl":
            await line.send(HELLO, frame_id, answer)
            return
        is_new, end.features = end.features is None, features
        if is_new and end.other.features is not None:
            host, viewer = session.ends[HOST], session.ends[VIEWER]
            common = [feature for feature in host.features if feature in viewer.features]
            session.selection = {"selectedFeatures": common, "selectedMediaTypes": [1]}
        end.other.missed_offer = None  # a host that comes back makes a new one
        await line.send(HELLO, frame_id, answer | (session.selection if end.role == HOST else {}))
        if end.missed_offer:
            await line.send(SIGNAL, *end.missed_offer)
            end.missed_offer = None
        if is_new and end.role == VIEWER:
            await self._pass_on(end, "ctrl", EVENT, 0, {"event": "participantJoined"} | session.selection)

    def _make_resume_token(self, end, channel, epoch):
        return {"resumeToken": self._issue_token(end, channel, self._resume_seconds), "epoch": epoch}

    async def _renew_resume_token(self, end, channel, line):
        epoch = 1
        while True:
            await asyncio.sleep(self._resume_seconds * 3 / 4)
            epoch += 1
            await line.send(HELLO, 0, {"resume": self._make_resume_token(end, channel, epoch)})

    async def _give_up_place(self, end, channel, line):
        """That of an end that hasn't come back."""
        if channel != "ctrl" or end.lines[channel] is not line or end.session.is_over:
            return
        if end.role == VIEWER:
            await self._pass_on(end, "ctrl", EVENT, 0, {"event": "lastViewerLeft"})
        else:
            await self._pass_on(end, "ctrl", END, 0, {"reason": "connectionLost"})
            self._close(end.session)

    async def _listen(self, end, channel, line):
        while True:
            while (fault := self._find_fault(channel)) == "reads 0":
                await asyncio.sleep(0.02)
            command, frame_id, body = await line.receive()
            if fault.startswith("reads"):
                await asyncio.sleep(len(body) / int(fault.split()[1]))
            if command in PASSED_ON[channel]:
                await self._pass_on(end, channel, command, frame_id, body)
            elif command == POLICY:
                await line.send(POLICY, frame_id, {"errorCode": 0})
            elif command == END:
                await self._pass_on(end, "ctrl", END, frame_id, body)
                self._close(end.session)

    async def _pass_on(self, end, channel, command, frame_id, body):
        """To the other end. Files and the last offer of live video wait until it is there; it does without the rest."""
        if channel == "file":
            while not self._is_there(end.other, channel) and self._is_there(end, channel):
                await asyncio.sleep(0.02)
        if self._is_there(end.other, channel):
            with contextlib.suppress(OSError):
                await end.other.lines[channel].send(command, frame_id, body)
        elif command == SIGNAL and end.role == HOST:
            end.other.missed_offer = frame_id, body

    @staticmethod
    def _is_there(end, channel):
        return channel in end.lines and end.lines[channel].is_open

    async def _end_sessions(self):
        for session in {end.session for end, _, _ in self._ends.values()}:
            if not session.is_over:
                await self._pass_on(session.ends[VIEWER], "ctrl", EVENT, 0, {"event": "sessionEnding"})
                await self._pass_on(session.ends[HOST], "ctrl", END, 0, {"reason": "ended"})
                self._close(session)

    @staticmethod
    def _close(session):
        session.is_over = True
        for end in session.ends.values():
            for line in end.lines.values():
                line.close()

    def _find_fault(self, channel=""):
        faults = self._organisation.faults
        return faults.get(f"relay {channel}") or faults.get("relay", "")
