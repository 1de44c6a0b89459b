"""Signing in, the tokens, and what a client is told about the servers.

`organisation.settings` holds further settings that clients get when they sign in, by name.

The company's portal hands out links that start the messenger and sign its user in, each of them once:

    GET /trial/portal/hana      such a link for her, as `organisation.make_portal_link("hana")` makes it
"""

import secrets

from trial.people import now_ms
from trial.rest import TOKEN_REFUSED, RestError
from trial.web import Answer

WRONG_PASSWORD = 1001
TICKET_REFUSED = 1002


def join(organisation):
    people, addresses = organisation.people, organisation.addresses
    organisation.settings = {}
    portal_logins = {}  # by ticket: who may sign in with it, and where in the front end it leads

    def log_in(body):
        found = people.log_in(body.get("loginId"), body.get("password"))
        if not found:
            raise RestError(401, WRONG_PASSWORD, "아이디 또는 비밀번호가 올바르지 않습니다.")
        return describe_login(*found)

    def refresh(body):
        found = people.refresh(body.get("refreshToken"))
        if not found:
            raise RestError(401, TOKEN_REFUSED, "The refresh token is no good")
        return describe_login(*found)

    def make_portal_link(login_id, target=""):
        ticket = secrets.token_urlsafe(24)
        person = next(person for person in people.by_id.values() if person.login_id == login_id)
        portal_logins[ticket] = person, target
        return f"varnetalk://open?t={ticket}"

    def log_in_by_ticket(body):
        person, target = portal_logins.pop(body.get("ticket"), (None, ""))
        if not person:
            raise RestError(401, TICKET_REFUSED, "The ticket is no good")
        login = describe_login(person, people.issue_tokens(person)) | {"loginId": person.login_id}
        return login | ({"target": target} if target else {})

    def hand_out_link(request):
        return Answer(200, make_portal_link(request.path.rpartition("/")[2]).encode(), "text/plain")

    def describe_login(person, tokens):
        return {"userId": person.user_id, "userName": person.name,
                "accessToken": tokens.access, "refreshToken": tokens.refresh}

    def describe_security(*_):
        return {"clientSecurity": {"v": 1, "status": "ok", "device": "PC", "items": {"devtools": "allow"}}}

    def describe_servers(*_):
        host, port = addresses["kel"].split(":")
        configuration = {"quorvel.server.bridge.host": host, "quorvel.server.bridge.port": port,
                         "quorvel.rest.base-url": addresses["rest"]} | organisation.settings
        return {"lastSyncTime": now_ms(),
                "configs": [{"key": key, "value": value} for key, value in configuration.items()]}

    organisation.rest.serve_anybody("/api/auth/login", log_in)
    organisation.rest.serve_anybody("/api/auth/login/sso", log_in_by_ticket)
    organisation.rest.serve_anybody("/api/auth/refresh", refresh)
    organisation.make_portal_link = make_portal_link
    organisation.web.serve("/trial/portal/", hand_out_link)
    organisation.rest.serve("/api/auth/config", describe_security)
    organisation.rest.serve("/api/auth/syncconfig", describe_servers)
