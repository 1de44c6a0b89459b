"""What the members of a room do with its chats: they react, vote, pin, edit and delete. Tests call `organisation.chat_changes`,
with the name of somebody who does it."""

from trial.people import now_ms
from trial.rest import RestError

DELETED, EDITED, REACTED, TYPING, VOTED, VOTE_CLOSED = 0x0282, 0x0283, 0x0284, 0x0285, 0x0286, 0x0287
PINNED, UNPINNED = 0x0288, 0x0289
NO_SUCH_CHAT, NOT_ALLOWED = 100020, 100021


def join(organisation):
    organisation.chat_changes = changes = ChatChanges(organisation.rooms)

    def tell_of_typing(person, body):
        room = organisation.find_room(person, body)
        others = [user_id for user_id in room.members if user_id != person.user_id]
        organisation.kel.push(others, TYPING, {"channelCode": room.code, "userId": person.user_id})
        return {}

    def serve(path, change, *details):
        """`details` are the request's members that say how."""
        def answer(person, body):
            room = organisation.find_room(person, body)
            chat = next((chat for chat in room.chats if chat["chatCode"] == body["chatCode"]), None)
            if not chat:
                raise RestError(200, NO_SUCH_CHAT, "There is no such chat")
            return change(room, chat, person.user_id, *(body[name] for name in details))
        organisation.rest.serve(f"/api/comm/{path}", answer)

    organisation.rest.serve("/api/comm/typingchat", tell_of_typing)
    serve("togglereaction", changes.react, "reaction")
    serve("togglevote", changes.vote, "option")
    serve("closevote", changes.close_vote)
    serve("pinmessage", changes.pin, "contents")
    serve("unpinmessage", changes.unpin)
    serve("modchat", changes.edit, "contents")
    serve("deletechat", changes.delete)


class ChatChanges:
    """Each gives what the server answers: the new state."""

    def __init__(self, rooms):
        self._rooms = rooms

    def react(self, room, chat, user_id, reaction):
        """Or takes the reaction back."""
        with self._rooms.lock:
            reactions = toggle(chat.get("additional", {}).get("reactions", {}), reaction, user_id)
            return self._change(room, chat, user_id, REACTED, reactions=reactions)

    def vote(self, room, chat, user_id, option):
        """For the option with this number, and for no other unless the vote allows it."""
        with self._rooms.lock:
            vote = find_open_vote(chat)
            votes = vote.get("votes", {})
            if not vote.get("multiSelect"):
                votes = {other: users if other == str(option) else without(users, user_id)
                         for other, users in votes.items()}
            return self._change(room, chat, user_id, VOTED, vote=vote | {"votes": toggle(votes, str(option), user_id)})

    def close_vote(self, room, chat, user_id):
        with self._rooms.lock:
            check_sender(chat, user_id)
            return self._change(room, chat, user_id, VOTE_CLOSED, vote=find_open_vote(chat) | {"closed": True})

    def pin(self, room, chat, user_id, contents):
        """Whoever pins it says what everybody reads there."""
        pin = {"chatCode": chat["chatCode"], "contents": contents, "userId": user_id, "pinnedDate": now_ms()}
        return self._change_pins(room, chat, user_id, PINNED, [pin])

    def unpin(self, room, chat, user_id):
        return self._change_pins(room, chat, user_id, UNPINNED, [])

    def edit(self, room, chat, user_id, contents):
        with self._rooms.lock:
            check_sender(chat, user_id)
            chat["contents"] = contents
            self._rooms.tell_of_change(room, chat, user_id, EDITED, modUserId=user_id, modDate=now_ms(), contents=contents)
            return {"dateTime": now_ms()}

    def delete(self, room, chat, user_id):
        with self._rooms.lock:
            check_sender(chat, user_id)
            if any(pin["chatCode"] == chat["chatCode"] for pin in room.additional.get("pinnedMessages", [])):
                self.unpin(room, chat, user_id)
            self._rooms.tell_of_change(room, chat, user_id, DELETED, "DEL", deleteUserId=user_id, deleteDate=now_ms())
            return {}

    def _change(self, room, chat, user_id, command, **additional):
        # In its place: whoever catches up from the beginning gets the chat as it is now.
        chat["additional"] = chat.get("additional", {}) | additional
        self._rooms.tell_of_change(room, chat, user_id, command, **additional)
        return additional

    def _change_pins(self, room, chat, user_id, command, new):
        with self._rooms.lock:
            others = [pin for pin in room.additional.get("pinnedMessages", []) if pin["chatCode"] != chat["chatCode"]]
            self._rooms.change_additional(room, user_id, command, pinnedMessages=others + new)
            return {"pinnedMessages": others + new}


def toggle(users_by_key, key, user_id):
    """Those who have chosen each key, with this user now among them, or no longer."""
    users = users_by_key.get(key, [])
    users = without(users, user_id) if user_id in users else [*users, user_id]
    return {other: known for other, known in (users_by_key | {key: users}).items() if known}


def without(users, user_id):
    return [other for other in users if other != user_id]


def find_open_vote(chat):
    vote = chat.get("additional", {}).get("vote")
    if not vote or vote.get("closed"):
        raise RestError(200, NOT_ALLOWED, "There is no open vote")
    return vote


def check_sender(chat, user_id):
    if chat["sendUserId"] != user_id:
        raise RestError(200, NOT_ALLOWED, "Only its sender may do this")
