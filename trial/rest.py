"""The REST server below /api/, JSON in both directions. Modules add their paths to `organisation.rest`; every other POST
succeeds without doing anything.

Tests steer it over HTTPS:

    POST /trial/rest/expire_tokens      access tokens from before are good no more

and by the fault "rest", an object that gives the beginnings of paths their faults:

    "cut short"      the answer ends in the middle
    503              any status: the request fails with it
"""

import json
from dataclasses import dataclass

from trial.web import Answer

TOKEN_REFUSED = -2


def join(organisation):
    organisation.rest = RestServer(organisation)

    def expire_tokens(_):
        organisation.people.expire_access_tokens()
        return Answer(204)

    organisation.web.serve("/trial/rest/expire_tokens", expire_tokens)


@dataclass
class RestError(Exception):
    status: int
    code: int
    text: str


class RestServer:
    def __init__(self, organisation):
        self._organisation = organisation
        self._answers = {}
        organisation.web.serve("/api/", self.serve_request)

    def serve(self, path, answer):
        """`answer(person, body)` gets who is signed in and the request's JSON, and returns that of the answer."""
        self._answers[path] = lambda request: answer(self._find_person(request), json.loads(request.body or "{}"))

    def serve_anybody(self, path, answer):
        """`answer(body)`, for those who aren't signed in."""
        self._answers[path] = lambda request: answer(json.loads(request.body or "{}"))

    def serve_request(self, request):
        self._organisation.heard.append(f"{request.method} {request.path}")
        fault = self._find_fault(request.path)
        try:
            if isinstance(fault, int):
                raise RestError(fault, TOKEN_REFUSED if fault == 401 else -1, "A fault that a test asked for")
            status, answer = 200, {"errorCode": 0} | self._answer(request)
        except RestError as error:
            status, answer = error.status, {"errorCode": error.code, "errorMessage": error.text}
        return Answer(status, json.dumps(answer, ensure_ascii=False).encode(), is_cut_short=fault == "cut short")

    def _answer(self, request):
        if request.path in self._answers:
            return self._answers[request.path](request)
        self._find_person(request)
        if request.method == "POST":
            return {}
        raise RestError(404, 404, "There is no such path")

    def _find_person(self, request):
        person = self._organisation.people.owner_of(request.headers.get("Authorization", "").removeprefix("Bearer "))
        if not person:
            raise RestError(401, TOKEN_REFUSED, "The access token is no good")
        return person

    def _find_fault(self, path):
        faults = self._organisation.faults.get("rest", {})
        return next((fault for begin, fault in faults.items() if path.startswith(begin)), None)
