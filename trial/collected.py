"""What some rooms have collected from the beginning: photos, files, links and votes, among what was said."""

from trial.pictures import draw_landscape

PHOTO, FILE = 2, 8  # "chatType"
ROOMS = ["r4", "r6"]
EVERY = 9  # of so many chats, one

# Each has five, and there are six kinds: so they come in turn.
PHOTOS = ["워크숍", "현장", "전시 부스", "새 사무실", "시제품"]
FILES = ["회의록.txt", "견적서.pdf", "품질 점검표.xlsx", "발표 자료.pptx", "계약서.docx"]
LINKS = ["https://docs.example/일정/2025", "https://wiki.example/품질/점검표", "https://map.example/3층",
         "https://news.example/articles/1024?from=mail", "https://shop.example/order/88"]
QUESTIONS = ["점심은 무엇으로 할까요?", "회식은 언제가 좋을까요?", "다음 워크숍은 어디로 갈까요?", "회의를 한 시간 미룰까요?",
             "새 로고는 어떤가요?"]


def make_chat(organisation, room, count):
    """What the room's chat with this number has in place of plain words, if it is one of these."""
    number, rest = divmod(count, EVERY)
    if room.code not in ROOMS or rest:
        return {}
    return KINDS[number % len(KINDS)](organisation, room, number)


def make_photo(organisation, room, number):
    name = f"{PHOTOS[number % len(PHOTOS)]} {number}.png"
    photo, thumbnail = (draw_landscape(width, width * 3 // 4, number) for width in (640, 200))
    additional = organisation.files.add_photo(name, photo, thumbnail, f"{room.code}-{number}")
    return {"chatType": PHOTO, "contents": name, "additional": additional | {"imgW": 640, "imgH": 480}}


def make_file(organisation, room, number):
    name = FILES[number % len(FILES)]
    additional = organisation.files.add(name, name.encode() * 1000 * number, f"{room.code}-{number}")
    return {"chatType": FILE, "contents": name, "additional": additional}


def make_link(_, __, number):
    return {"contents": f"참고하세요: {LINKS[number % len(LINKS)]}"}


def make_vote(_, room, number):
    question, (first, *others) = QUESTIONS[number % len(QUESTIONS)], room.members
    vote = {"title": question, "options": ["찬성", "반대"], "multiSelect": False, "closed": number < 12,
            "votes": {"0": [first], "1": others}}
    return {"contents": f"📊 {question}", "additional": {"vote": vote}}


KINDS = [make_photo, make_file, make_photo, make_link, make_photo, make_vote]
