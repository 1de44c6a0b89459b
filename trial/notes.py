"""The notes that colleagues send each other. Whatever happens to one is told to everybody whom it concerns: to the first
person's other devices, too.

Clients ask for them below /api/comm/. They catch up here the ordinary way, or by `numbered_sync.py`, where who has read
one's own notes is a stream of its own. Tests call `organisation.notes`.
"""

from trial.boxes import Box
from trial.people import FOUNDED, now_ms

SENT, READ, DELETED, RETRIEVED = 0x0B80, 0x0B81, 0x0B82, 0x0B83
DAY = 86_400_000
FIRST_NOTES = [
    ("u2", "회의 자료", "주간 회의 자료를 보내 드립니다.\n품질 지표만 먼저 봐 주세요."),
    ("u3", "교육 신청", "다음 달 교육 신청은 이번 주 금요일까지입니다."),
    ("u2", "점심 모임", "이번 달 점심 모임은 수요일입니다. 함께해 주세요!")]


def join(organisation):
    organisation.notes = notes = Notes(organisation)
    colleague_ids = list(organisation.people.by_id)
    for number, (sender_id, title, contents) in enumerate(FIRST_NOTES, 1):
        if sender_id in colleague_ids:
            notes.found(sender_id, colleague_ids[0], title, contents, number)

    def send(person, body):
        note = notes.send(person.user_id, **body)
        return {"messageCode": note["messageCode"], "dateTime": note["sendDate"]}

    def mark_read(person, body):
        for note in body["messageList"]:
            notes.mark_read(note["messageCode"], person.user_id)
        return {}

    def delete(person, body):
        for code in body["messageCodeList"]:
            notes.delete(code, person.user_id)
        return {}

    def retrieve(_, body):
        for code in body["messageCodeList"]:
            notes.retrieve(code)
        return {}

    def synchronise(person, body):
        return notes.page_of(person.user_id, body.get("messageEventOffset", 0), body.get("limit", 500))

    def tell_contents(_, body):
        known = [notes.by_code[code] for code in body["messageCodes"] if code in notes.by_code]
        return {"messages": [{key: note[key] for key in ("messageCode", "contents", "receivers", "sendDate")}
                             for note in known]}

    for path, answer in {"sendmessage": send, "readmessage": mark_read, "deletemessage": delete,
                         "retrievemessage": retrieve, "syncmessage": synchronise,
                         "getmessagecontents": tell_contents}.items():
        organisation.rest.serve(f"/api/comm/{path}", answer)


class Notes(Box):
    def __init__(self, organisation):
        # What happened to the notes that each has, and who has read those that each has sent.
        super().__init__(organisation, member="message", domains=["msg", "sentread"])
        self.by_code = {}
        self.listeners = []  # each is called with a new note

    def found(self, sender_id, receiver_id, title, contents, number):
        """One that has been there from the beginning."""
        note = {"messageCode": f"n{number}", "sendUserId": sender_id, "title": title, "contents": to_html(contents),
                "receivers": list_receivers([receiver_id]), "sendDate": FOUNDED + number * DAY}
        self.by_code[note["messageCode"]] = note
        self._note("RECEIVE", receiver_id, without_contents(note), number)

    def send(self, sender_id, title, contents, receivers, **more):
        with self._lock:
            note = more | {"messageCode": f"n{self._next_number()}", "sendUserId": sender_id, "title": title,
                           "contents": contents, "receivers": receivers, "sendDate": now_ms()}
            self.by_code[note["messageCode"]] = note
            for kind, user_ids in (("SEND", [sender_id]), ("RECEIVE", receiver_ids(note))):
                for user_id in user_ids:
                    self._note(kind, user_id, without_contents(note), self._next_number())
                    self._push(SENT, user_id, note | {"eventType": kind})
        for listener in self.listeners:
            listener(note)
        return note

    def mark_read(self, code, reader_id):
        with self._lock:
            note = self.by_code[code]
            reading = {"messageCode": code, "readUserId": reader_id, "readDate": now_ms()}
            for group in note["receivers"]:
                for receiver in group["list"]:
                    if receiver["key"] == reader_id:
                        receiver["readDate"] = reading["readDate"]
            self._tell(READ, "READ", reader_id, reading)
            if note["sendUserId"] != reader_id:
                self._tell(READ, "READ", note["sendUserId"], reading, "sentread")

    def delete(self, code, user_id):
        """The others keep theirs."""
        with self._lock:
            self._tell(DELETED, "DEL", user_id, {"messageCode": code})

    def retrieve(self, code):
        with self._lock:
            note = self.by_code[code]
            for user_id in {note["sendUserId"], *receiver_ids(note)}:
                self._tell(RETRIEVED, "RETRIEVE", user_id, {"messageCode": code})


def to_html(text):
    return "".join(f"<p>{line}</p>" for line in text.split("\n"))


def list_receivers(user_ids):
    return [{"list": [{"key": user_id, "readDate": 0} for user_id in user_ids]}]


def receiver_ids(note):
    return [receiver["key"] for group in note["receivers"] for receiver in group["list"]]


def without_contents(note):
    return {key: value for key, value in note.items() if key != "contents"}
