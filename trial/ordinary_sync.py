"""How clients catch up the ordinary way: the events of all rooms after the last one that they know."""

from bisect import bisect_right

CHATS_ON_A_PAGE = 1000


def join(organisation):
    rooms = organisation.rooms
    founded = list(rooms.by_code.values())

    # Who knows nothing yet gets the rooms as they are now. Those from the beginning are counted by the page's last event.
    def synchronise_rooms(person, body):
        known, limit = body.get("channelEventOffset", 0), body.get("limit", 200)
        with rooms.lock:
            if known >= len(founded):
                events = rooms.list_events[person.user_id]
                begin = bisect_right(events, known, key=get_id)
                events = events[begin:begin + limit]
                has_more = begin + limit < len(rooms.list_events[person.user_id])
                return {"events": events, "lastEventId": events[-1]["eventId"] if events else known, "hasMore": has_more}
            listed, end = founded[known:known + limit], known + limit
            if end < len(founded):
                return {"events": describe(person, listed), "lastEventId": end, "hasMore": True, "snapshot": True}
            made_since = list(rooms.by_code.values())[len(founded):]
            return {"events": describe(person, listed + made_since), "lastEventId": rooms.last_number,
                    "hasMore": False, "snapshot": True}

    def describe(person, listed):
        return [room.describe_founding() for room in listed if person.user_id in room.members]

    def synchronise_chats(person, body):
        known = body.get("chatEventOffset", 0)
        with rooms.lock:
            since = {room.code: room.members[person.user_id] for room in rooms.of(person.user_id)}
            position, events = bisect_right(rooms.chat_events, known, key=get_id), []
            while position < len(rooms.chat_events) and len(events) < CHATS_ON_A_PAGE:
                event = rooms.chat_events[position]
                if event["eventDate"] >= since.get(event["chat"]["channelCode"], float("inf")):
                    events.append(event)
                position += 1
            return {"events": events, "lastEventId": get_id(rooms.chat_events[position - 1]) if position else known,
                    "hasMore": position < len(rooms.chat_events)}

    organisation.rest.serve("/api/comm/syncchannel", synchronise_rooms)
    organisation.rest.serve("/api/comm/syncchat", synchronise_chats)


def get_id(event):
    return event["eventId"]
