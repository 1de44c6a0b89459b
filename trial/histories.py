"""The rooms that have been there from the beginning, and what was said in them: the same at every start."""

import random

from trial.collected import make_chat
from trial.people import FOUNDED
from trial.rooms import Room, describe_reading

MINUTE = 60_000
ROOM_NAMES = ["신제품 준비", "주간 회의", "점심 모임", "고객 지원", "품질 개선", "전시회 준비", "교육 안내", "운영 점검"]
SENTENCES = [
    "안녕하세요, 오늘 회의는 몇 시인가요?", "오후 2시입니다. 3층 회의실에서 뵙겠습니다.", "네, 자료를 준비해 가겠습니다.",
    "지난주 결과를 정리해서 공유했습니다.", "감사합니다. 확인해 보겠습니다.", "두 번째 표의 숫자를 다시 봐 주시겠어요?",
    "고쳤습니다. 새로 고침 하시면 보입니다.", "좋습니다. 이대로 진행하시죠.", "점심은 같이 드실래요?", "좋아요, 12시에 1층에서 만나요.",
    "내일은 외부 일정이 있어 자리를 비웁니다.", "알겠습니다. 급한 일은 제가 맡을게요.", "견적서가 도착했습니다.", "검토하고 내일까지 답을 드리겠습니다."]


def join(organisation):
    """As many rooms as asked for, each with as many chats. The first person belongs to all of them."""
    rooms, user_ids, chance = organisation.rooms, list(organisation.people.by_id), random.Random(1)
    for number in range(1, organisation.room_count + 1):
        members = choose_members(number, user_ids, chance)
        kind, name = ("DM", "") if len(members) == 2 else ("GROUP", ROOM_NAMES[number % len(ROOM_NAMES)])
        room = Room(f"r{number}", kind, name, members[0], dict.fromkeys(members, FOUNDED))
        rooms.by_code[room.code] = room

    event_id = 0
    for count in range(organisation.chat_count):
        for number, room in reversed(list(enumerate(rooms.by_code.values()))):  # the first room has the latest news
            event_id += 1
            date = FOUNDED + event_id * MINUTE
            chat = {"channelCode": room.code, "chatCode": str(date), "chatType": 1, "sendDate": date,
                    "sendUserId": list(room.members)[count % len(room.members)],
                    "contents": SENTENCES[(count + number) % len(SENTENCES)]}
            chat |= make_chat(organisation, room, count)
            room.chats.append(chat)
            rooms.note_chat_event(room, "ADD", chat, event_id)

    for number, room in enumerate(rooms.by_code.values()):
        for reader_id in room.members if room.chats else ():
            event_id += 1
            unread = number % 4 if reader_id == user_ids[0] else 0
            room.read_until[reader_id] = room.chats[-min(unread + 1, len(room.chats))]["sendDate"]
            rooms.note_chat_event(room, "READ", describe_reading(room, reader_id), event_id)


def choose_members(number, user_ids, chance):
    if number == 1:
        return user_ids[:3]
    if number % 3 == 2 and number <= len(user_ids):
        return [user_ids[0], user_ids[number - 1]]
    return [user_ids[0], *chance.sample(user_ids[1:], min(chance.randint(2, 8), len(user_ids) - 1))]
