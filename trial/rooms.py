"""The rooms with their members and chats. Whatever happens in one is noted as an event, and told to its members.

`histories.py` founds the first ones, `room_requests.py` answers what clients ask for. They catch up by
`ordinary_sync.py`, or by `numbered_sync.py` when the organisation numbers the changes. Tests call `organisation.rooms`.
"""

import threading
from collections import defaultdict
from dataclasses import dataclass, field

from trial.people import now_ms

CHAT_SENT, CHAT_READ, CHAT_BURNS = 0x0280, 0x0281, 0x02B4
ROOM_MADE, MEMBERS_ADDED, MEMBERS_REMOVED, ROOM_RENAMED = 0x0290, 0x0291, 0x0293, 0x0296


@dataclass
class Room:
    code: str
    kind: str  # "DM", "GROUP" or "CONFERENCE"
    name: str
    creator_id: str
    members: dict  # user ids, and since when each belongs to it
    additional: dict = field(default_factory=dict)  # what else clients say of it, and "pinnedMessages"
    chats: list = field(default_factory=list)
    read_until: dict = field(default_factory=dict)  # by user id, the date of the last chat that each has read
    events: list = field(default_factory=list)  # what happened to its chats; the first has the number 1

    def describe(self):
        return {"channelCode": self.code, "channelType": self.kind, "channelName": self.name,
                "sendUserId": self.creator_id, "additional": self.additional}

    def describe_members(self, user_ids=None):
        return [{"channelCode": self.code, "userId": user_id, "registDate": self.members[user_id], "unregistDate": 0}
                for user_id in (self.members if user_ids is None else user_ids)]

    def describe_founding(self):
        return {"eventType": "MAKE_CHANNEL", "eventDate": min(self.members.values()), "channelCode": self.code,
                "channel": self.describe(), "channelMembers": self.describe_members()}


def join(organisation):
    organisation.rooms = Rooms(organisation)


class Rooms:
    """Any thread, except that of the Kel server: events are numbered and told under one lock, in the same order."""

    def __init__(self, organisation):
        self._organisation = organisation
        self.lock = threading.RLock()
        self.by_code = {}
        self.chat_events = []  # of all rooms
        self.list_events = defaultdict(list)  # by user id, what happened to the list of rooms
        organisation.streams["uch"] = self.list_events
        self.chat_listeners = []  # each is called with the room and the chat
        # Greater than any number before, also of an earlier start: clients remember how far they got.
        self.last_number = now_ms()

    def of(self, user_id):
        return [room for room in self.by_code.values() if user_id in room.members]

    def send(self, room, sender_id, contents, **more):
        with self.lock:
            date = now_ms()
            # As text the codes have the order of their chats.
            chat = {"channelCode": room.code, "chatCode": str(self._next_number()), "sendUserId": sender_id,
                    "contents": contents, "chatType": 1, "sendDate": date} | more
            self._organisation.disappearing.set_deadline(chat)
            room.chats.append(chat)
            room.read_until[sender_id] = date
            event = self.note_chat_event(room, "ADD", chat, self._next_number())
            self._tell_of_chat(room, sender_id, CHAT_SENT, chat | {"eventId": event["eventId"]})
        for listener in self.chat_listeners:
            listener(room, chat)
        return chat

    def let_burn(self, room, chat, deadline):
        """All members hear until when they may see the chat, also whoever has opened it."""
        with self.lock:
            chat["burn"] = chat["burn"] | {"roomDeadline": deadline}
            place = {key: chat[key] for key in ("channelCode", "chatCode")}
            news = place | {"sendDate": now_ms(), "burn": chat["burn"]}
            self.note_chat_event(room, "BURN", news, self._next_number())
            self._tell_of_chat(room, None, CHAT_BURNS, place | {"roomDeadline": deadline, "serverTime": now_ms()})

    def mark_read(self, room, reader_id):
        with self.lock:
            date = room.read_until[reader_id] = now_ms()
            self.note_chat_event(room, "READ", describe_reading(room, reader_id), self._next_number())
            news = {"channelCode": room.code, "readUserId": reader_id, "readDate": date}
            self._tell_of_chat(room, reader_id, CHAT_READ, news)
            return date

    def tell_of_change(self, room, chat, actor_id, command, kind="MOD", **news):
        """`command` is the push for those who are there, `kind` the event for whoever catches up later."""
        with self.lock:
            changed = {key: chat[key] for key in ("channelCode", "chatCode", "sendDate")}
            event = changed | {"contents": chat["contents"], "additional": chat.get("additional", {})}
            self.note_chat_event(room, kind, event, self._next_number())
            self._tell_of_chat(room, actor_id, command, changed | news)

    def change_additional(self, room, actor_id, command, **additional):
        """Of the room itself."""
        with self.lock:
            date = now_ms()
            room.additional = room.additional | additional
            news = {"channelCode": room.code, "modDate": date} | additional
            self._tell_of_list(room.members, actor_id, command, news, {
                "eventType": "MOD_CHANNEL", "eventDate": date, "channelCode": room.code,
                "channel": {"channelCode": room.code, "additional": room.additional}})

    def make(self, creator_id, kind, name, user_ids, additional=None):
        with self.lock:
            date = now_ms()
            members = dict.fromkeys(user_ids, date)
            room = Room(f"r{self._next_number()}", kind, name, creator_id, members, additional or {})
            self.by_code[room.code] = room
            news = {"vo": room.describe() | {"registDate": date, "users": user_ids}}
            self._tell_of_list(room.members, creator_id, ROOM_MADE, news, room.describe_founding())
            return room

    def rename(self, room, renamer_id, name):
        with self.lock:
            room.name, date = name, now_ms()
            change = {"channelCode": room.code, "channelName": name}
            self._tell_of_list(room.members, renamer_id, ROOM_RENAMED, change | {"lastModifiedDate": date},
                               {"eventType": "SET_CHANNEL", "eventDate": date, "channel": change})

    def add_members(self, room, adder_id, user_ids, tell_adder=False):
        with self.lock:
            date = now_ms()
            added = [user_id for user_id in user_ids if user_id not in room.members]
            room.members |= dict.fromkeys(added, date)
            news = {"channelCode": room.code, "sendUserId": adder_id, "users": added, "registDate": date}
            self._tell_of_list(room.members, None if tell_adder else adder_id, MEMBERS_ADDED, news, {
                "eventType": "ADD_MEMBER", "eventDate": date, "channelCode": room.code, "channel": room.describe(),
                "channelMembers": room.describe_members(added)})

    def remove_member(self, room, remover_id, user_id):
        """The date of it. A direct room keeps its members: whoever leaves it hides it until the other one writes."""
        with self.lock:
            date = now_ms()
            if user_id in room.members and room.kind != "DM":
                concerned = list(room.members)
                left = room.describe_members([user_id])[0] | {"unregistDate": date}
                del room.members[user_id]
                news = {"channelCode": room.code, "users": [user_id], "removeDate": date}
                self._tell_of_list(concerned, remover_id, MEMBERS_REMOVED, news, {
                    "eventType": "REMOVE_MEMBER", "eventDate": date, "channelCode": room.code,
                    "channel": room.describe(), "channelMembers": [left]})
            return date

    def _next_number(self):
        self.last_number += 1
        return self.last_number

    def note_chat_event(self, room, kind, chat, event_id):
        event = {"eventType": kind, "eventId": event_id, "eventDate": chat["sendDate"], "chat": chat}
        room.events.append(event)
        self.chat_events.append(event)
        return event

    def _tell_of_chat(self, room, actor_id, command, news):
        self._push(room.members, actor_id, command, news, lambda _: ("room", len(room.events), {"s": room.code}))

    def _tell_of_list(self, user_ids, actor_id, command, news, event):
        event["eventId"] = news["eventId"] = self._next_number()
        for user_id in user_ids:
            self.list_events[user_id].append(event)
        self._push(user_ids, actor_id, command, news, lambda user_id: ("uch", len(self.list_events[user_id]), {}))

    def _push(self, user_ids, actor_id, command, news, number_for):
        """With numbered changes everybody gets the push, also whoever did it: else the next number has a gap."""
        kel, generation = self._organisation.kel, self._organisation.generation
        if not generation:
            kel.push([user_id for user_id in user_ids if user_id != actor_id], command, news)
            return
        for user_id in user_ids:
            domain, number, more = number_for(user_id)
            envelope = {"d": domain, "g": generation, "from": number, "to": number} | more
            kel.push([user_id], command, news | {"syncSeq": [envelope]})


def describe_reading(room, reader_id):
    """As a chat by the reader at that time: whoever writes has read."""
    return {"channelCode": room.code, "sendUserId": reader_id, "sendDate": room.read_until[reader_id]}
