"""What notes and notifications have in common: each belongs to single persons. What happens to one is noted as an event, for
whoever catches up later, and told to those who are there. `numbered_sync.py` knows the events by `organisation.streams`.
"""

import threading
from bisect import bisect_right
from collections import defaultdict

from trial.people import now_ms


class Box:
    """Any thread, except that of the Kel server."""

    def __init__(self, organisation, member, domains):
        """The events call what is in the box `member`. The first domain is that of whatever doesn't name one."""
        self._organisation, self._member, self._domain = organisation, member, domains[0]
        self._events = {domain: defaultdict(list) for domain in domains}  # each by user id
        organisation.streams |= self._events
        self._lock = threading.RLock()
        # Greater than any number before, also of an earlier start: clients remember how far they got.
        self._last_number = now_ms()

    def page_of(self, user_id, known, limit):
        """Of the events after the last one that the client knows."""
        with self._lock:
            events = sorted(sum((by_user[user_id] for by_user in self._events.values()), []), key=get_id)
        begin = bisect_right(events, known, key=get_id)
        page = events[begin:begin + limit]
        return {"events": page, "lastEventId": page[-1]["eventId"] if page else known,
                "hasMore": begin + len(page) < len(events)}

    def _next_number(self):
        self._last_number += 1
        return self._last_number

    def _tell(self, command, kind, user_id, news, domain=None):
        self._note(kind, user_id, news, self._next_number(), domain)
        self._push(command, user_id, news, domain)

    def _note(self, kind, user_id, news, event_id, domain=None):
        self._events[domain or self._domain][user_id].append(
            {"eventType": kind, "eventId": event_id, "eventDate": news.get("sendDate", now_ms()), self._member: news})

    def _push(self, command, user_id, news, domain=None):
        domain, generation = domain or self._domain, self._organisation.generation
        if generation:
            number = len(self._events[domain][user_id])
            news = news | {"syncSeq": [{"d": domain, "g": generation, "from": number, "to": number}]}
        self._organisation.kel.push([user_id], command, news)


def get_id(event):
    return event["eventId"]
