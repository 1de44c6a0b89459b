"""How clients catch up when the organisation numbers its changes (`--numbered`). Each room ("room") is a stream of its
own, whose events count from 1, and so is each person's list of rooms ("uch") and whatever else `organisation.streams`
has. Clients ask for the heads of those that they know, then for the difference, and for a snapshot where they can't go on
from what they have.
"""

from dataclasses import dataclass

from trial.people import FOUNDED

DOMAINS = ["uch", "room", "msg", "sentread", "noti"]
OTHER_GENERATION, NOT_A_MEMBER, MEMBER_ANEW = -41, -44, -52


@dataclass
class Stream:
    events: list
    since: int  # the person sees what happened from then on; 0 for nothing
    membership: str  # another one after the person has left and come back


def join(organisation):
    rooms, generation = organisation.rooms, organisation.generation

    def find_stream(person, asked):
        if asked["d"] != "room":
            return Stream(organisation.streams[asked["d"]][person.user_id], FOUNDED, "")
        room = rooms.by_code.get(asked["s"])
        since = room.members.get(person.user_id, 0) if room else 0
        return Stream(room.events if room else [], since, str(since))

    def tell_heads(person, body):
        known = [asked["s"] for asked in body["streams"] if asked["d"] == "room"]
        mine = [room.code for room in rooms.of(person.user_id)] if "room" in body.get("discover", []) else []
        return {"streams": [{key: asked[key] for key in ("d", "s") if key in asked} | {"status": check(person, asked)}
                            for asked in body["streams"]],
                "discovered": [{"s": code} for code in set(mine).difference(known)]}

    def check(person, asked):
        stream = find_stream(person, asked)
        is_current = asked["g"] == generation and int(asked["seq"]) == len(stream.events)
        return "CURRENT" if is_current and asked.get("mrv", "") == stream.membership else "BEHIND"

    def tell_difference(person, body):
        stream = find_stream(person, body)
        if not stream.since:
            return {"errorCode": NOT_A_MEMBER}
        if body["g"] != generation:
            return {"errorCode": OTHER_GENERATION}
        if body.get("mrv", "") != stream.membership:
            return {"errorCode": MEMBER_ANEW}
        after = int(body["after"])
        events = number(stream, after, after + body["limit"])
        covered = after + len(events)
        return {"events": events, "coveredTo": covered, "hasMore": covered < len(stream.events)}

    def take_snapshot(person, body):
        stream = find_stream(person, body)
        if not stream.since:
            return {"errorCode": NOT_A_MEMBER}
        # What happens from the first page on comes with the difference.
        base, begin = map(int, body.get("page", f"{len(stream.events)} 0").split())
        end = begin + body["limit"]
        if body["d"] == "uch":
            listed = list(rooms.by_code.values())
            is_complete = end >= len(listed)
            mine = [room for room in listed[begin:end] if person.user_id in room.members]
            items = [room.describe_founding() for room in mine]
            reads = [{"channelCode": room.code, "offsetDate": room.read_until.get(person.user_id, 0)} for room in mine]
            tombstones = []
        else:
            is_complete = end >= base
            events = [event for event in number(stream, begin, min(end, base)) if "gone" not in event]
            items = of_kind(events, "ADD", "SEND", "RECEIVE")
            if body["d"] == "noti":  # without tombstones: what isn't listed is deleted
                kept = organisation.notifications.of[person.user_id]
                items = [item for item in items if item["noti"]["notiCode"] in kept]
            reads, tombstones = of_kind(events, "READ"), of_kind(events, "DEL", "RETRIEVE")
        return {"baseSeq": base, "authoritativeFrom": stream.since, "mrv": stream.membership, "items": items,
                "reads": reads, "tombstones": tombstones, "complete": is_complete, "next": f"{base} {end}"}

    def serve(path, answer):
        def answer_for_stream(person, body):
            with rooms.lock:
                same = {key: body[key] for key in ("d", "s") if key in body}
                return {"g": generation} | same | answer(person, body)
        for box in ("comm", "noti"):
            organisation.rest.serve(f"/api/{box}/syncseq/{path}", answer_for_stream)

    for path, answer in {"heads": tell_heads, "diff": tell_difference, "snapshot": take_snapshot}.items():
        serve(path, answer)


def number(stream, begin, end):
    """The events with their numbers. Those from before the person's time are empty places."""
    return [{"seq": seq, "iv": seq} | (event if event["eventDate"] >= stream.since else {"gone": True})
            for seq, event in enumerate(stream.events[begin:end], begin + 1)]


def of_kind(events, *kinds):
    return [event for event in events if event["eventType"] in kinds]
