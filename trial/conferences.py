"""Rooms that whoever knows their code and password may join, until they expire."""

from trial.people import now_ms
from trial.rest import RestError
from trial.room_requests import EXISTS_ALREADY, NO_SUCH_ROOM

WRONG_PASSWORD = 100010


def join(organisation):
    rooms = organisation.rooms

    def enter(person, body):
        conference = find_conference(body)
        if person.user_id in conference.members:
            return {"errorCode": EXISTS_ALREADY} | describe(conference)
        if body["password"] != conference.additional.get("password", ""):
            raise RestError(200, WRONG_PASSWORD, "비밀번호가 올바르지 않습니다.")
        rooms.add_members(conference, person.user_id, [person.user_id])
        return describe(conference)

    def list_own(person, _):
        return {"conferences": [describe(room) for room in rooms.of(person.user_id) if room.kind == "CONFERENCE"]}

    # Whoever invites learns of the new members as everybody else does.
    def invite(person, body):
        conference = find_conference(body)
        if person.user_id not in conference.members:
            raise RestError(200, NO_SUCH_ROOM, "참여한 회의가 아닙니다.")
        rooms.add_members(conference, person.user_id, body["userIds"], tell_adder=True)
        return {}

    def find_conference(body):
        room = rooms.by_code.get(body["channelCode"])
        if not room or room.kind != "CONFERENCE" or room.additional.get("expireDate", float("inf")) < now_ms():
            raise RestError(200, NO_SUCH_ROOM, "그런 회의가 없습니다.")
        return room

    for path, answer in {"joinconference": enter, "listconference": list_own, "inviteconference": invite}.items():
        organisation.rest.serve(f"/api/comm/{path}", answer)


def describe(conference):
    return {"channelCode": conference.code, "channelName": conference.name}
