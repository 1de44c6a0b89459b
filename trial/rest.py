"""The REST server below /api/, JSON in both directions. Modules add their paths to `organisation.rest`; every other POST
succeeds without doing anything.

Tests steer it over HTTPS:

    POST /trial/rest/expire_tokens      access tokens from before are good no more
    POST /trial/rest/go_down {"seconds": 4, "path": "/api/org/"}
                                        from the next request below this path on, all fail with 503 for so long

and by the fault "rest", an object that gives the beginnings of paths their faults:

    "cut short"      the answer ends in the middle
    503              any status: the request fails with it
    "409 qr_off"     the same with an error, as remote control words it
    "error 5"        a status of 200 with this error code
    "stuck"          a file stops in the middle, until the client gives up
    "lost answer"    the server does what it is asked, but a gateway answers in its place: status 504, with a page
    "silence"        no answer for a minute, and then none either
    "page 200"       any status: not the server answers, but something in between, with a page for people
    "after push"     the answer is made at once and held back until the next push has gone out, to whomever; the servers
                     have heard "held back POST /api/…" when it waits
"""

import json
import re
import time
from dataclasses import dataclass

from trial.web import Answer

TOKEN_REFUSED = -2
PAGE = "<!doctype html><title>점검 중</title><h1>서비스 점검 중입니다</h1>".encode()


def join(organisation):
    organisation.rest = RestServer(organisation)

    def expire_tokens(_):
        organisation.people.expire_access_tokens()
        return Answer(204)

    def go_down(request):
        organisation.rest.go_down(**json.loads(request.body))
        return Answer(204)

    organisation.web.serve("/trial/rest/expire_tokens", expire_tokens)
    organisation.web.serve("/trial/rest/go_down", go_down)


@dataclass
class RestError(Exception):
    status: int
    code: int
    text: str


class RestServer:
    def __init__(self, organisation):
        self._organisation = organisation
        self._answers = {}
        self._answers_below = {}
        self._outage = None  # that begins with a request to come: its length, and below which path
        self._down_until = 0
        organisation.web.serve("/api/", self.serve_request)

    def serve(self, path, answer):
        """`answer(person, body)` gets who is signed in and the request's JSON, and returns that of the answer."""
        self._answers[path] = lambda request: answer(self._find_person(request), json.loads(request.body or "{}"))

    def serve_anybody(self, path, answer):
        """`answer(body)`, for those who aren't signed in."""
        self._answers[path] = lambda request: answer(json.loads(request.body or "{}"))

    def serve_below(self, prefix, answer):
        """`answer(person, request)` gets the request as it is, with its body still to be read, and returns an `Answer`
        or the JSON of one. It serves every path that begins so."""
        self._answers_below[prefix] = answer

    def go_down(self, seconds, path="/api/"):
        self._outage = seconds, path

    @property
    def is_down(self):
        return time.monotonic() < self._down_until

    def serve_request(self, request):
        self._organisation.heard.append(f"{request.method} {request.path}")
        if self._outage and request.path.startswith(self._outage[1]):
            self._down_until = time.monotonic() + self._outage[0]
            self._outage = None
        fault = 503 if self.is_down else self._find_fault(request.path)
        if str(fault).startswith("page "):
            return Answer(int(fault.split()[1]), PAGE, "text/html; charset=utf-8")
        if re.match(r"\d+ ", str(fault)):
            status, error = fault.split()
            return Answer(int(status), json.dumps({"error": error}).encode())
        if fault == "silence":
            time.sleep(60)
            raise ConnectionAbortedError
        try:
            if isinstance(fault, int):
                raise RestError(fault, TOKEN_REFUSED if fault == 401 else -1, "A fault that a test asked for")
            answer = self._answer(request)
            if isinstance(answer, Answer) and not self._find_error_code(fault):
                answer.is_cut_short = fault == "cut short"
                answer.is_stuck = fault == "stuck"
                return answer
            answer = {} if isinstance(answer, Answer) else answer
            can_show = request.headers.get("X-QZ-Caps") == "burn1"
            answer = self._organisation.disappearing.withhold(answer, can_show)
            status, answer = 200, {"errorCode": self._find_error_code(fault)} | answer
        except RestError as error:
            status, answer = error.status, {"errorCode": error.code, "errorMessage": error.text}
        if fault == "lost answer":
            return Answer(504, PAGE, "text/html; charset=utf-8")
        if fault == "after push":
            self._organisation.kel.wait_for_push(f"held back {request.method} {request.path}")
        return Answer(status, json.dumps(answer, ensure_ascii=False).encode(), is_cut_short=fault == "cut short")

    def _answer(self, request):
        if request.path in self._answers:
            return self._answers[request.path](request)
        person = self._find_person(request)
        prefixes = [prefix for prefix in self._answers_below if request.path.startswith(prefix)]
        if prefixes:
            return self._answers_below[max(prefixes, key=len)](person, request)
        if request.method == "POST":
            return {}
        raise RestError(404, 404, "There is no such path")

    def _find_person(self, request):
        person = self._organisation.people.owner_of(request.headers.get("Authorization", "").removeprefix("Bearer "))
        if not person:
            raise RestError(401, TOKEN_REFUSED, "The access token is no good")
        return person

    @staticmethod
    def _find_error_code(fault):
        return int(fault.split()[1]) if str(fault).startswith("error ") else 0

    def _find_fault(self, path):
        faults = self._organisation.faults.get("rest", {})
        return next((fault for begin, fault in faults.items() if path.startswith(begin)), None)
