"""Chats that disappear. Whoever sends one says in "additional" for how many seconds others may see it once it has been
opened ("burnSeconds"). Unopened it disappears after a day.

Only connections that can show them ("burn1") get their contents. What has disappeared nobody gets.
"""

from trial.people import now_ms

DISAPPEARS = 0x8000  # bit of "chatType"
UNOPENED = 24 * 3600 * 1000


def join(organisation):
    organisation.disappearing = Disappearing(organisation.rooms)
    organisation.rest.serve("/api/comm/openchat", organisation.disappearing.answer_opening)


class Disappearing:
    def __init__(self, rooms):
        self._rooms = rooms
        self._is_used = False

    def set_deadline(self, chat):
        """For one that is being sent."""
        if chat["chatType"] & DISAPPEARS:
            self._is_used = True
            chat["burn"] = {"hardDeadline": chat["sendDate"] + UNOPENED, "serverTime": chat["sendDate"]}

    def open(self, room, chat, reader_id):
        """The first of the others who does so lets the time run."""
        if "burn" in chat and "roomDeadline" not in chat["burn"] and reader_id != chat["sendUserId"]:
            self._rooms.let_burn(room, chat, now_ms() + 1000 * chat["additional"]["burnSeconds"])

    def answer_opening(self, person, body):
        room = self._rooms.by_code[body["channelCode"]]
        chats = {chat["chatCode"]: chat for chat in room.chats if "burn" in chat and not is_gone(chat)}

        def describe(code):
            if code not in chats or person.user_id not in room.members:
                return {"chatCode": code, "state": "GONE"}
            chat = chats[code]
            self.open(room, chat, person.user_id)
            return {"chatCode": code, "state": "LIVE", "burn": chat["burn"] | {"serverTime": now_ms()},
                    "chat": {"contents": chat["contents"], "redacted": False}}

        return {"serverTime": now_ms(), "items": [describe(code) for code in body["chatCodes"]]}

    def withhold(self, news, can_show):
        """What a client gets of an answer or a push."""
        if not self._is_used:
            return news
        if isinstance(news, list):
            return [self.withhold(item, can_show) for item in news]
        if not isinstance(news, dict):
            return news
        if "burn" in news and "contents" in news:
            if is_gone(news):
                return news | {"contents": "", "additional": {}, "state": -1}
            return news if can_show else news | {"contents": "", "additional": {}, "redacted": True}
        return {key: self.withhold(value, can_show) for key, value in news.items()}


def is_gone(chat):
    return min(chat["burn"].get(deadline, float("inf")) for deadline in ("hardDeadline", "roomDeadline")) <= now_ms()
