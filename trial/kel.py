"""The messaging server: requests and their answers, and pushes to everybody who is signed in, as frames over TLS.

Other modules use `organisation.kel`. Tests steer it over HTTPS:

    POST /trial/kel/push {"user_ids": ["u1"], "command": 640, "body": {}, "then_close": true}
    POST /trial/kel/kick {"user_id": "u1"}    as when the person signs in elsewhere
    POST /trial/kel/stop                      the server is gone, with all its connections
    POST /trial/kel/start                     ... and back on the same port

and by the fault "kel":

    silent            it accepts connections, and says nothing at all
    closing           it closes them right after the TLS handshake
    mute              it answers nobody any more, also on lines that stand
    pushes lost       nobody gets them
    HI unanswered
    HI refused
    no burn1          it sends nobody what disappears
    other host        its certificate is for another host
    expired           its certificate has run out

What it heard reads "Kel connection" and "HI u1".
"""

import asyncio
import json
import threading

from trial import frames
from trial.event_loops import EventLoop, on_own_thread
from trial.numbered_sync import DOMAINS
from trial.people import now_ms
from trial.web import Answer

HI, TIME, CAPABILITIES, KICK = 0x0A01, 0x0A07, 0x0A11, 0x0A10
SUBSCRIBE, SET_PRESENCE, PRESENCE = 0x0902, 0x0601, 0x0680
OFFLINE = 0

HELLO, WELCOME = b"Hello?\n", b"WhoAU?\n"


def join(organisation):
    organisation.kel = kel = KelServer(organisation)
    organisation.addresses["kel"] = f"localhost:{kel.port}"
    organisation.at_close.append(kel.stop)

    def serve(action):
        def answer(request):
            action(**json.loads(request.body or "{}"))
            return Answer(204)
        organisation.web.serve(f"/trial/kel/{action.__name__}", answer)

    for action in (kel.push, kel.kick, kel.stop, kel.start):
        serve(action)


class KelServer(EventLoop):
    def __init__(self, organisation):
        super().__init__()
        self._organisation = organisation
        issue = organisation.authority.server_context
        self._certificates = {
            "other host": issue(name="other", hosts=["DNS:elsewhere.example"]),
            "expired": issue(name="expired", days=-1)}
        self._certificate = issue(name="kel")
        self._connections = set()
        self._push_sent = threading.Condition()
        self.port = 0
        self.start()

    def start(self):
        self._server = self.run(asyncio.start_server(self._serve, "127.0.0.1", self.port))
        self.port = self._server.sockets[0].getsockname()[1]

    @on_own_thread
    def stop(self):
        self._server.close()
        self.drop_connections()

    @on_own_thread
    def drop_connections(self):
        """The server stays: everybody may come back at once."""
        for connection in self._connections:
            connection.close()

    @on_own_thread
    def push(self, user_ids, command, body, then_close=False):
        if self._fault == "pushes lost":
            return
        for connection in self._connections:
            if connection.user_id in user_ids:
                can_show = "burn1" in connection.capabilities
                connection.send(command, 0, self._organisation.disappearing.withhold(body, can_show))
                if then_close:
                    connection.close()
        with self._push_sent:
            self._push_sent.notify_all()

    def wait_for_push(self, note):
        """Until the next one has gone out. Any that follows the note among what the servers heard will do."""
        with self._push_sent:
            self._organisation.heard.append(note)
            self._push_sent.wait()

    def kick(self, user_id):
        news = {"kickedAt": now_ms(), "newDeviceIp": "127.0.0.1", "newDeviceType": "pc"}
        self.push([user_id], KICK, news, then_close=True)

    def is_signed_in(self, user_id):
        return any(connection.user_id == user_id for connection in list(self._connections))

    @on_own_thread
    def set_presence(self, user_id, presence):
        """Tells everybody who has subscribed to this person."""
        self._organisation.people.by_id[user_id].presence = presence
        self.tell_watchers(user_id, PRESENCE, {"userId": user_id, "icon": presence})

    @on_own_thread
    def tell_watchers(self, user_id, command, body):
        for connection in self._connections:
            if user_id in connection.watched:
                connection.send(command, 0, body)

    @property
    def _fault(self):
        return self._organisation.faults.get("kel")

    async def _serve(self, reader, writer):
        connection = _Connection(reader, writer)
        self._connections.add(connection)
        fault = self._fault
        self._organisation.heard.append("Kel connection")
        try:
            if fault == "silent":
                await reader.read()
                return
            await writer.start_tls(self._certificates.get(fault, self._certificate))
            if fault != "closing":
                await self._converse(connection)
        except (OSError, asyncio.IncompleteReadError):
            pass  # the client has gone
        finally:
            connection.close()
            self._forget(connection)

    def _forget(self, connection):
        self._connections.remove(connection)
        user_id = connection.user_id
        if user_id and not any(other.user_id == user_id for other in self._connections):
            self.set_presence(user_id, OFFLINE)

    async def _converse(self, connection):
        connection.greet()
        while True:
            command, invoke_id, body = await connection.receive()
            answer = self._answer(connection, command, body)
            if answer is not None and self._fault != "mute":
                connection.send(command, invoke_id, {"errorCode": 0} | answer)

    def _answer(self, connection, command, body):
        if command == HI:
            return self._sign_in(connection, body)
        if not connection.user_id:
            return {"errorCode": 401, "errorMessage": "HI comes first"}
        if command == TIME:
            return {"nowTime": now_ms()}
        if command == CAPABILITIES:
            connection.capabilities = [] if self._fault == "no burn1" else body["caps"]
            return {"caps": connection.capabilities}
        if command == SUBSCRIBE:
            return {"users": self._subscribe(connection, body["targetList"])}
        if command == SET_PRESENCE:
            return self._organisation.set_status(self._organisation.people.by_id[connection.user_id], body)
        return {}

    def _sign_in(self, connection, body):
        self._organisation.heard.append(f"HI {body['userId']}")
        if self._fault == "HI unanswered":
            return None
        people = self._organisation.people
        person = people.owner_of(body.get("accessToken"))
        if self._fault == "HI refused" or not person or person.user_id != body["userId"]:
            return {"errorCode": 401, "errorMessage": "HI refused"}
        self.kick(person.user_id)
        connection.user_id = person.user_id
        self.set_presence(person.user_id, person.chosen_presence)
        answer = {"userId": person.user_id, "loginId": person.login_id, "sessionKey": "s",
                  "accessToken": people.issue_access_token(person)}
        return answer | self._choose_numbered_domains(body.get("syncSeq", {}))

    def _choose_numbered_domains(self, offer):
        if not self._organisation.generation or offer.get("v") != 1:
            return {}
        return {"syncSeq": {"v": 1, "domains": [domain for domain in offer["domains"] if domain in DOMAINS]}}

    def _subscribe(self, connection, user_ids):
        connection.watched.update(user_ids)
        people = self._organisation.people.by_id
        return [{"userId": user_id, "icon": people[user_id].presence, "infoVer": people[user_id].info_version}
                for user_id in user_ids if user_id in people]


class _Connection:
    """Frames with JSON."""

    def __init__(self, reader, writer):
        self._reader = reader
        self._writer = writer
        self.user_id = None  # until HI was accepted
        self.capabilities = []
        self.watched = set()  # the people whose presence it wants to hear

    def greet(self):
        self._writer.write(WELCOME)

    async def receive(self):
        begin = await self._reader.readexactly(len(HELLO))
        if begin == HELLO:  # only some clients say so, and none needs an answer
            begin = await self._reader.readexactly(len(HELLO))
        command, invoke_id, length = frames.unpack_header(begin + await self._reader.readexactly(1))
        return command, invoke_id, json.loads(await self._reader.readexactly(length) or "{}")

    def send(self, command, invoke_id, body):
        if not self._writer.is_closing():
            self._writer.write(frames.pack(command, invoke_id, body))

    def close(self):
        self._writer.close()
