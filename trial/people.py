"""What all servers of the organisation know together: who works here, which tokens are good, and what time it is."""

import base64
import json
import secrets
import threading
import time
from dataclasses import dataclass

from trial.staff import make_staff

FOUNDED = 1_577_836_800_000  # 2020-01-01: the date of whatever has been there from the beginning


def now_ms():
    """The one clock for every date that a server hands out."""
    return time.time_ns() // 1_000_000


@dataclass(frozen=True)
class Tokens:
    access: str
    refresh: str


class People:
    """Any thread. The file keeps the tokens, so that clients stay signed in when the organisation starts anew."""

    def __init__(self, file, count):
        self.departments, people = make_staff(count)
        self.by_id = {person.user_id: person for person in people}
        self._file = file
        self._lock = threading.Lock()
        self._owners = json.loads(file.read_text()) if file.exists() else {"access": {}, "refresh": {}}

    def log_in(self, login_id, password):
        """The person with new tokens; None when the password is wrong."""
        for person in self.by_id.values():
            if (person.login_id, person.password) == (login_id, password):
                return person, self.issue_tokens(person)
        return None

    def refresh(self, refresh_token):
        """The person with new tokens, and the old refresh token is dead; None when it was dead already."""
        with self._lock:
            owner = self._owners["refresh"].pop(refresh_token, None)
        return owner and (self.by_id[owner], self.issue_tokens(self.by_id[owner]))

    def revoke(self, refresh_token):
        """Its owner has signed out."""
        with self._lock:
            self._owners["refresh"].pop(refresh_token, None)
            self._keep()

    def owner_of(self, access_token):
        """Whoever signed in with this access token; None when it isn't good (any more)."""
        return self.by_id.get(self._owners["access"].get(access_token))

    def issue_tokens(self, person):
        """For somebody who has shown in any way who it is."""
        return Tokens(self._issue("access", person), self._issue("refresh", person))

    def issue_access_token(self, person):
        """One more; those from before stay good."""
        return self._issue("access", person)

    def expire_access_tokens(self):
        with self._lock:
            self._owners["access"].clear()
            self._keep()

    def revoke_refresh_tokens(self):
        """Whoever is signed in has to sign in anew once the access token has run out."""
        with self._lock:
            self._owners["refresh"].clear()
            self._keep()

    def _issue(self, kind, person):
        # Clients read out of the token whose it is.
        subject = base64.urlsafe_b64encode(json.dumps({"sub": person.user_id}).encode()).decode().rstrip("=")
        token = f"trial.{subject}.{secrets.token_urlsafe(12)}"
        with self._lock:
            self._owners[kind][token] = person.user_id
            self._keep()
        return token

    def _keep(self):
        self._file.write_text(json.dumps(self._owners))
