"""The backend of remote control, below /api/remote/: it trades a secret, which serves once, for one end of a session. The
ends then meet at the relay (`relay.py`).

A guest has six digits in place of a secret. Either his program asks for them and he reads them out, or he types those that
somebody reads out to him. For that person's page:

    /api/comm/findremoteguest {"code"}      {"viewerNonce"}: the secret that opens the guest's PC
    /api/comm/inviteremoteguest             the same, with a new "code"

Tests read the last number that a guest's program has got at `organisation.remote_control.guest_code`, and at `secrets` all
that no log may ever hold. They call `found` there, or from outside:

    POST /trial/remote/found {"viewer_id": "u1", "host_id": "u2"}    {"viewer": "…", "host": "…"}: a new session's secrets

and use the fault "remote control":

    old version         everybody needs a newer program first
    relay without TLS   it is all that the answer has to offer
    relay at host       any other name: the relay is said to be there

`organisation.remote_control.asks_guests` is what a guest's program hears of whether its user is to be asked first. With None
it isn't told that there are guests at all.

`organisation.remote_control.live_video` makes pictures travel as WebRTC video where both programs can: for "server" as an
organisation's server takes it, for "peer" straight to the other end. The viewer's page plays both.
"""

import json
import secrets
from dataclasses import dataclass, field

from trial.rest import RestError
from trial.web import Answer

HOST, VIEWER = "host", "viewer"
NO_SUCH_GUEST = 100030


class Session:
    def __init__(self, number, viewer, host, live_video):
        self.session_id = f"s{number}"
        self.code = f"{secrets.randbelow(10**6):06}"  # for a guest, who has no other secret
        self.ends = {HOST: End(self, HOST, host, "p1"), VIEWER: End(self, VIEWER, viewer, "p2")}
        self.live_video = live_video
        self.is_over = False
        self.selection = {}  # what both ends can do, once both have been at the relay


@dataclass(eq=False)
class End:
    """One of the two who take part in a session."""
    session: Session
    role: str
    person: object  # None for a guest
    participant_id: str
    features: list = None  # what its program can do, once it has been at the relay
    lines: dict = field(default_factory=dict)  # to the relay, by channel
    missed_offer: tuple = None  # the last one of live video that came while there was no line

    @property
    def other(self):
        return self.session.ends[VIEWER if self.role == HOST else HOST]


def join(organisation):
    organisation.remote_control = backend = Backend(organisation)
    rest = organisation.rest
    rest.serve_anybody("/api/remote/exchange", lambda body: backend.exchange(body, body["nonce"]))
    rest.serve_anybody("/api/remote/guest-exchange", lambda body: backend.exchange(body, body["code"]))
    rest.serve_anybody("/api/remote/guest-hosts", backend.found_for_guest)
    rest.serve("/api/comm/findremoteguest", lambda person, body: {"viewerNonce": backend.find_guest(person, body["code"])})

    def invite_guest(person, _):
        found = backend.found(viewer_id=person.user_id)
        return {"viewerNonce": found[VIEWER], "code": found["code"]}
    rest.serve("/api/comm/inviteremoteguest", invite_guest)

    def found(request):
        return Answer(body=json.dumps(backend.found(**json.loads(request.body))).encode())
    organisation.web.serve("/trial/remote/found", found)


class Backend:
    def __init__(self, organisation):
        self._organisation = organisation
        self._sessions = 0
        self._ends = {}  # by the secret that waits for each
        self.guest_code = None
        self.secrets = []
        self.live_video = None
        self.asks_guests = True

    def found(self, viewer_id=None, host_id=None, live_video=None):
        """The secrets of a new session, by role. Whoever has no id is a guest. It may have live video of its own kind."""
        self._sessions += 1
        people = self._organisation.people.by_id
        session = Session(self._sessions, people.get(viewer_id), people.get(host_id),
                          live_video or self.live_video)
        found = {role: self._make_secret(end) for role, end in session.ends.items()}
        self._ends[session.code] = session.ends[HOST if viewer_id else VIEWER]
        self.secrets.append(session.code)
        return found | {"code": session.code, "sessionId": session.session_id}

    def _make_secret(self, end):
        secret = secrets.token_urlsafe(18)
        self._ends[secret] = end
        self.secrets.append(secret)
        return secret

    def find_guest(self, person, code):
        """The secret for whoever has learned this code from a guest, who shows his screen. He may come back by it."""
        end = self._ends.get(code)
        if not end or end is not end.session.ends[VIEWER] or end.session.is_over:
            raise RestError(200, NO_SUCH_GUEST, "그런 접속번호가 없습니다.")
        end.person = person
        return self._make_secret(end)

    def exchange(self, body, secret):
        if self._fault == "old version":
            news = {"latestVersion": "99.0.0", "downloadUrl": self._organisation.releases.setup_address}
            return Answer(426, json.dumps(news).encode())
        end = self._ends.pop(secret, None)
        if not end:
            raise RestError(401, 401, "The secret isn't good (any more)")
        return self._describe(end)

    def found_for_guest(self, body):
        """Whoever asks shows its screen to whoever learns the code from it."""
        found = self.found()
        self.guest_code = found["code"]
        return self.exchange(body, found[HOST])

    def _describe(self, end):
        peer, relay = end.other.person, self._organisation.relay
        host = self._fault.removeprefix("relay at ") if self._fault.startswith("relay at ") else "localhost"
        label = peer.name if peer else {HOST: "상담원", VIEWER: "손님"}[end.role]
        is_awaited = self._ends.get(end.session.code) is end.other  # who will type the code, or read it out
        guest = {"approvalRequired": self.asks_guests, "label": label, "joined": not is_awaited}
        if is_awaited:
            guest["connectCode"] = end.session.code
        return {
            "sessionToken": relay.admit(end),
            "session": {
                "sessionId": end.session.session_id, "role": end.role, "participantId": end.participant_id,
                "viewOnly": False, "canControl": end.role == VIEWER,
                "peer": {"userId": peer.user_id, "userName": peer.name} if peer else {}},
            "relay": {
                "tcp": {"host": host, "port": relay.port, "tls": self._fault != "relay without TLS"},
                "ws": {"url": f"wss://localhost:{relay.web_port}/"}} | self._describe_video(end.session.live_video)
        } | ({} if (end.person and peer) or self.asks_guests is None else {"guest": guest})

    @staticmethod
    def _describe_video(kind):
        if not kind:
            return {}
        # Programs know no other mode. The last key is for our page.
        return {"webrtc": {"mode": "server", "videoOnly": True, "peer": kind == "peer"}}

    @property
    def _fault(self):
        return self._organisation.faults.get("remote control", "")
