"""Colleagues who read what one writes, and answer in kind; among several people they mention whom they mean. Where
somebody else of the room is signed in, they leave it to them."""

import secrets
import threading

from trial.notes import receiver_ids

READING_TIME, WRITING_TIME = 0.6, 1.2  # seconds
ANSWERS = ["네, 확인했습니다.", "좋은 생각이에요! 그렇게 하시죠.", "잠시만요, 찾아보고 말씀드릴게요.", "감사합니다 😊", "오후에 다시 이야기해요."]


def join(organisation):
    rooms, notes, kel = organisation.rooms, organisation.notes, organisation.kel
    disappearing = organisation.disappearing

    def on_chat(room, chat):
        writer = chat["sendUserId"]
        others = [user_id for user_id in room.members if user_id != writer]
        if others and kel.is_signed_in(writer) and not any(map(kel.is_signed_in, others)):
            after(READING_TIME, read, room, chat, others)

    def read(room, chat, readers):
        for reader_id in readers:
            rooms.mark_read(room, reader_id)
        disappearing.open(room, chat, readers[0])
        after(WRITING_TIME, answer, room, chat, readers[0])

    def answer(room, chat, user_id):
        text, writer = ANSWERS[len(room.chats) % len(ANSWERS)], organisation.people.by_id[chat["sendUserId"]]
        if "burn" in chat:
            rooms.send(room, user_id, text, chatType=chat["chatType"], additional=chat["additional"])
        elif len(room.members) > 2:
            rooms.send(room, user_id, f"@{writer.name} {text}", additional=mention(writer.user_id))
        else:
            rooms.send(room, user_id, text)

    def on_note(note):
        for receiver_id in receiver_ids(note):
            if not kel.is_signed_in(receiver_id):
                after(READING_TIME, notes.mark_read, note["messageCode"], receiver_id)

    rooms.chat_listeners.append(on_chat)
    notes.listeners.append(on_note)


def mention(*user_ids):
    """What a chat that mentions these people carries in "additional"."""
    mentions = [{"type": "user", "userId": user_id, "tokenId": secrets.token_hex(8)} for user_id in user_ids]
    return {"mention": {"schemaVersion": 1, "all": False, "mentions": mentions}}


def after(seconds, action, *arguments):
    timer = threading.Timer(seconds, action, arguments)
    timer.daemon = True
    timer.start()
