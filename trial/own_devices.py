"""The backend of one's own PCs, which open to their owner without anybody's yes. They sign in below
/api/auth/remote-host/: by the browser, by a code that the owner takes, or by his phone. Then they wait below
/api/remote/own-hosts/ until he wants to see them. The session itself is like any other (`remote_control.py`), with live
video straight from there.

For his page:

    /api/comm/listowndevices                    {"devices": [{"deviceId", "name"}]}
    /api/comm/addowndevice                      {"code"}: whoever has it within ten minutes signs a PC in for him
    /api/comm/connectowndevice {"deviceId"}     {"viewerNonce"}: the secret that opens this PC
    /api/comm/removeowndevice {"deviceId"}

Tests do the same at `organisation.own_devices`, where `logins` holds the refresh tokens that are good and `devices` the PCs.
`scan`, `approve` and `reject` are what a phone does with a QR code, and `browser_user_id` is signed in wherever a browser
comes. They use the fault "own devices", an object, beside those of "rest":

    {"browser": "forbidden"}    it brings the PC this error in place of a code
    {"hold": 1}                 so many seconds a PC may wait until it has to ask again
    {"life": 61}                so many seconds an access token is said to be good
    {"nonce": "used"}           the secret that a waiting PC gets has served already
"""

import base64
import hashlib
import json
import secrets
import string
import threading
import time
from dataclasses import dataclass
from urllib.parse import urlencode

from trial.remote_control import HOST, VIEWER
from trial.rest import RestError
from trial.web import Answer

SIGN_IN, WAITING_ROOM = "/api/auth/remote-host/", "/api/remote/own-hosts/"
NOT_THERE = 100031
TEN_MINUTES = 600


def join(organisation):
    organisation.own_devices = own_devices = OwnDevices(organisation)
    organisation.web.serve(f"{SIGN_IN}login/start", own_devices.send_browser_back)
    rest = organisation.rest
    for path, answer in {"login/token": own_devices.exchange, "pair/redeem": own_devices.redeem,
                         "qr/initiate": own_devices.show_qr, "qr/status": own_devices.describe_qr,
                         "token/refresh": own_devices.refresh, "logout": own_devices.log_out}.items():
        rest.serve_anybody(SIGN_IN + path, answer)
    rest.serve(f"{WAITING_ROOM}register", own_devices.register)
    rest.serve_below(WAITING_ROOM, own_devices.serve_device)

    rest.serve("/api/comm/listowndevices", lambda person, _: {"devices": own_devices.describe_devices(person.user_id)})
    rest.serve("/api/comm/addowndevice", lambda person, _: {"code": own_devices.make_code(person.user_id)})
    rest.serve("/api/comm/connectowndevice", lambda person, body: {
        "viewerNonce": own_devices.connect(own_devices.find(person, body["deviceId"]))})
    rest.serve("/api/comm/removeowndevice", lambda person, body: own_devices.remove(
        own_devices.find(person, body["deviceId"])) or {})


@dataclass(eq=False)
class Device:
    device_id: str
    owner_id: str
    name: str
    is_removed: bool = False
    waits: int = 0  # only the last one counts
    is_waiting: bool = False
    request: dict = None  # what the next answer tells it


@dataclass
class Code:
    """What signs one PC in."""
    user_id: str
    expiry: float
    is_used: bool = False


@dataclass
class QrCode:
    url: str
    nonce: str
    status: str = "PENDING"
    code: str = ""


class OwnDevices:
    def __init__(self, organisation):
        self._organisation, self._people = organisation, organisation.people
        self._changed = threading.Condition()  # `devices`
        self._visits, self._codes, self._qr_codes = {}, {}, {}
        self.devices = {}  # by id, also those that were removed
        self.logins = set()
        self.browser_user_id = next(iter(self._people.by_id))

    # Signing in.

    def send_browser_back(self, request):
        asked = {name: values[0] for name, values in request.query.items()}
        error = self._fault.get("browser")
        code = self._keep_secret(secrets.token_urlsafe(18))
        self._visits[code] = self.browser_user_id, asked["code_challenge"], asked["redirect_uri"]
        answer = urlencode(({"error": error} if error else {"code": code}) | {"state": asked["state"]})
        return Answer(302, headers={"Location": f"{asked['redirect_uri']}?{answer}"})

    def exchange(self, body):
        user_id, *proof = self._visits.pop(body["code"], (None,))
        digest = hashlib.sha256(body["codeVerifier"].encode()).digest()
        challenge = base64.urlsafe_b64encode(digest).decode().rstrip("=")
        return self._sign_in(user_id) if proof == [challenge, body["redirectUri"]] else _refuse(400, "invalid_grant")

    def make_code(self, user_id):
        code = self._keep_secret("".join(secrets.choice(string.ascii_uppercase + string.digits) for _ in range(8)))
        self._codes[code] = Code(user_id, time.monotonic() + TEN_MINUTES)
        return code

    def redeem(self, body):
        code = self._codes.get(body["code"])
        if not code:
            return _refuse(400, "unknown")
        if code.is_used or time.monotonic() > code.expiry:
            return _refuse(400, "used" if code.is_used else "expired")
        code.is_used = True
        return self._sign_in(code.user_id)

    def show_qr(self, _):
        session_id, nonce = secrets.token_urlsafe(9), self._keep_secret(secrets.token_urlsafe(18))
        url = f"{self._organisation.web.address}/qr/{self._keep_secret(secrets.token_urlsafe(18))}"
        self._qr_codes[session_id] = QrCode(url, nonce)
        return {"qrSessionId": session_id, "qrUrl": url, "pcNonce": nonce, "expiresIn": 180}

    def describe_qr(self, body):
        qr_code = self._qr_codes.get(body["qrSessionId"])
        if not qr_code or qr_code.nonce != body["pcNonce"]:
            return _refuse(404, "unknown")
        return {"status": qr_code.status} | ({"code": qr_code.code} if qr_code.code else {})

    def scan(self, url):
        self._find_qr(url).status = "SCANNED"

    def approve(self, url, user_id):
        qr_code = self._find_qr(url)
        qr_code.code, qr_code.status = self.make_code(user_id), "APPROVED"

    def reject(self, url):
        self._find_qr(url).status = "REJECTED"

    def _find_qr(self, url):
        return next(qr_code for qr_code in self._qr_codes.values() if qr_code.url == url)

    def refresh(self, body):
        found = self._people.refresh(body["refreshToken"])
        self.logins.discard(body["refreshToken"])
        return self._describe_login(*found) if found else _refuse(401, "invalid_token")

    def log_out(self, body):
        self._people.revoke(body["refreshToken"])
        self.logins.discard(body["refreshToken"])
        return Answer(204)

    def _sign_in(self, user_id):
        person = self._people.by_id[user_id]
        return self._describe_login(person, self._people.issue_tokens(person))

    def _describe_login(self, person, tokens):
        self.logins.add(self._keep_secret(tokens.refresh))
        return {"accessToken": self._keep_secret(tokens.access), "refreshToken": tokens.refresh,
                "userId": person.user_id, "userName": person.name,
                "expiresIn": self._fault.get("life", 3600), "refreshExpiresIn": 2592000}

    # Waiting.

    def register(self, person, body):
        with self._changed:
            device = self.devices.get(body["deviceId"])
            if device and device.is_removed and device.owner_id == person.user_id and not body.get("resume"):
                return {"unregistered": True}
            self.devices[body["deviceId"]] = Device(body["deviceId"], person.user_id, body["name"])
            return {}

    def serve_device(self, person, request):
        device_id = request.path.removeprefix(WAITING_ROOM).removesuffix("/wait")
        device = self.devices.get(device_id)
        if not device or device.owner_id != person.user_id:
            return _refuse(410, "unknown")
        if request.method == "DELETE":
            self.remove(device)
            return Answer(204)
        return self._wait(device)

    def _wait(self, device):
        with self._changed:
            device.waits += 1
            number, device.is_waiting = device.waits, True
            self._changed.notify_all()
            self._changed.wait_for(lambda: device.waits != number or device.is_removed or device.request,
                                   self._fault.get("hold", 30))
            if device.waits != number:
                return {"superseded": True}
            device.is_waiting = False
            if device.is_removed:
                return {"unregistered": True}
            request, device.request = device.request, None
            self._changed.notify_all()
            return request or {}

    def find_waiting(self):
        """One that can be reached now."""
        return next((device for device in list(self.devices.values()) if device.is_waiting), None)

    def describe_devices(self, user_id):
        return [{"deviceId": device.device_id, "name": device.name} for device in self.devices.values()
                if device.owner_id == user_id and not device.is_removed]

    def find(self, person, device_id):
        """Of this person's own."""
        device = self.devices.get(device_id)
        if not device or device.owner_id != person.user_id or device.is_removed:
            raise RestError(200, NOT_THERE, "그런 기기가 없습니다.")
        return device

    def connect(self, device, device_type="pc"):
        """The secret that opens this PC, once it knows. `device_type` is what its owner sits at."""
        backend = self._organisation.remote_control
        found = backend.found(device.owner_id, device.owner_id, live_video="peer")
        if self._fault.get("nonce") == "used":
            backend.exchange({}, found[HOST])
        with self._changed:
            device.request = {"hostNonce": found[HOST], "sessionId": found["sessionId"], "viewer": {"deviceType": device_type}}
            self._changed.notify_all()
            if not self._changed.wait_for(lambda: not device.request, 3):
                device.request = None
                raise RestError(200, NOT_THERE, "그 PC는 지금 꺼져 있어요.")
        return found[VIEWER]

    def remove(self, device):
        with self._changed:
            device.is_removed = True
            self._changed.notify_all()

    def _keep_secret(self, secret):
        self._organisation.remote_control.secrets.append(secret)
        return secret

    @property
    def _fault(self):
        return self._organisation.faults.get("own devices", {})


def _refuse(status, error):
    return Answer(status, json.dumps({"error": error}).encode())
