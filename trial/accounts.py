"""Signing in, the tokens, and what a client is told about the servers.

`organisation.settings` holds further settings that clients get when they sign in, by name.
"""

from trial.people import now_ms
from trial.rest import TOKEN_REFUSED, RestError

WRONG_PASSWORD = 1001


def join(organisation):
    people, addresses = organisation.people, organisation.addresses
    organisation.settings = {}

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
    organisation.rest.serve_anybody("/api/auth/refresh", refresh)
    organisation.rest.serve("/api/auth/config", describe_security)
    organisation.rest.serve("/api/auth/syncconfig", describe_servers)
