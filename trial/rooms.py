"""Rooms, and the messages that their members send each other."""

import itertools
from dataclasses import dataclass

from trial.people import FOUNDED, now_ms
from trial.rest import RestError

CHAT_SENT = 0x0280


@dataclass
class Room:
    code: str
    kind: str  # "DM" or "GROUP"
    name: str
    member_ids: list


def join(organisation):
    kel, user_ids = organisation.kel, list(organisation.people.by_id)[:3]
    rooms = {room.code: room for room in (
        Room("r1", "GROUP", "모두", user_ids),
        Room("r2", "DM", "", user_ids[:2]))}
    # As text the codes have the order of their chats, also after a new start.
    chat_codes = map(str, itertools.count(now_ms()))

    def synchronise(person, body):
        if body.get("channelEventOffset"):
            return {"events": [], "lastEventId": body["channelEventOffset"], "hasMore": False}
        return {"events": [describe_founding(room) for room in rooms.values() if person.user_id in room.member_ids],
                "lastEventId": len(rooms), "hasMore": False}

    def send(person, body):
        room = find_room(person, body)
        chat = {"channelCode": room.code, "chatCode": next(chat_codes), "sendUserId": person.user_id,
                "contents": body["contents"], "chatType": body.get("chatType", 1), "sendDate": now_ms()}
        kel.push([user_id for user_id in room.member_ids if user_id != person.user_id], CHAT_SENT, chat)
        return {"chatCode": chat["chatCode"], "dateTime": chat["sendDate"]}

    def mark_read(person, body):
        find_room(person, body)
        return {"dateTime": now_ms()}

    def find_room(person, body):
        room = rooms.get(body.get("channelCode"))
        if not room or person.user_id not in room.member_ids:
            raise RestError(200, 404, "There is no such room")
        return room

    organisation.rest.serve("/api/comm/syncchannel", synchronise)
    organisation.rest.serve("/api/comm/sendchat", send)
    organisation.rest.serve("/api/comm/readchat", mark_read)


def describe_founding(room):
    return {"eventType": "MAKE_CHANNEL", "eventDate": FOUNDED, "channelCode": room.code,
            "channel": {"channelCode": room.code, "channelType": room.kind, "channelName": room.name,
                        "sendUserId": room.member_ids[0]},
            "channelMembers": [{"userId": user_id, "registDate": FOUNDED} for user_id in room.member_ids]}
