"""What the members of a room ask for: writing and reading, and making, joining and leaving rooms."""

from trial.rest import RestError

NO_SUCH_ROOM, EXISTS_ALREADY = 100001, 100003


def join(organisation):
    rooms = organisation.rooms

    def send(person, body):
        room = find_room(person, body)
        more = {"additional": body["additional"]} if "additional" in body else {}
        chat = rooms.send(room, person.user_id, body["contents"], chatType=body.get("chatType", 1), **more)
        answer = {"chatCode": chat["chatCode"], "dateTime": chat["sendDate"]}
        return answer | ({"burn": chat["burn"]} if "burn" in chat else {})

    def mark_read(person, body):
        return {"dateTime": rooms.mark_read(find_room(person, body), person.user_id)}

    def make(person, body):
        members = list(dict.fromkeys(body["users"]))
        kind = body.get("channelType", "DM")
        may_exist = kind != "CONFERENCE" and not body.get("forceCreate")
        for room in rooms.of(person.user_id) if may_exist else ():
            if room.kind == kind and set(room.members) == set(members):
                return {"errorCode": EXISTS_ALREADY, "channelCode": room.code}
        room = rooms.make(person.user_id, kind, body.get("channelName", ""), members, body.get("additional"))
        return {"channelCode": room.code, "dateTime": room.members[person.user_id]}

    def describe(person, body):
        room = find_room(person, body)
        return {"channel": {
            "channelCode": room.code, "channelType": room.kind, "channelName": "", "masterChannelName": room.name,
            "masterUserId": room.creator_id, "additional": room.additional, "memberCount": len(room.members),
            "channelMemberList": room.describe_members()}}

    def rename(person, body):
        rooms.rename(find_room(person, body), person.user_id, body["channelName"])
        return {}

    def add_members(person, body):
        user_ids = [user["userId"] for user in body["users"]]
        rooms.add_members(find_room(person, body), person.user_id, user_ids)
        return {}

    def remove_member(person, body):
        return {"dateTime": rooms.remove_member(find_room(person, body), person.user_id, body["userId"])}

    def leave(person, body):
        left = [find_room(person, {"channelCode": code}) for code in body["channelCodeList"]]
        return {"dateTime": max(rooms.remove_member(room, person.user_id, body["userId"]) for room in left)}

    def find_room(person, body):
        room = rooms.by_code.get(body.get("channelCode"))
        if not room or person.user_id not in room.members:
            raise RestError(200, NO_SUCH_ROOM, "There is no such room")
        return room

    organisation.find_room = find_room
    for path, answer in {"sendchat": send, "readchat": mark_read, "makechannel": make, "getchannelinfo": describe,
                         "setchannel": rename, "addchannelmember": add_members, "removechannelmember": remove_member,
                         "removechannel": leave}.items():
        organisation.rest.serve(f"/api/comm/{path}", answer)
