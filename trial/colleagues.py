"""Colleagues who read what one writes, and answer in kind. Where somebody else of the room is signed in, they leave it
to them."""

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
        kind = {key: chat[key] for key in ("chatType", "additional")} if "burn" in chat else {}
        rooms.send(room, user_id, ANSWERS[len(room.chats) % len(ANSWERS)], **kind)

    def on_note(note):
        for receiver_id in receiver_ids(note):
            if not kel.is_signed_in(receiver_id):
                after(READING_TIME, notes.mark_read, note["messageCode"], receiver_id)

    rooms.chat_listeners.append(on_chat)
    notes.listeners.append(on_note)


def after(seconds, action, *arguments):
    timer = threading.Timer(seconds, action, arguments)
    timer.daemon = True
    timer.start()
