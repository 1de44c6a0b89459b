"""What the organisation's other systems tell people: approvals that wait, mail, the canteen. Clients ask for it below
/api/noti/. Tests call `organisation.notifications`.
"""

from collections import defaultdict

from trial.boxes import Box
from trial.people import FOUNDED, now_ms

READ, DELETED, SENT = 0x0781, 0x0782, 0x0783
DAY = 86_400_000
ON_A_PAGE = 100
SYSTEMS = {"approval": "전자결재", "mail": "메일", "facility": "총무 시스템"}
FIRST_NOTIFICATIONS = [
    ("facility", "정수기 점검 안내", "이번 주 목요일 오전에 3층 정수기를 점검합니다."),
    ("mail", "새 메일 2통", "두리 님이 보낸 메일과 주간 보고가 도착했습니다."),
    ("approval", "결재 요청", "‘4분기 교육 계획’ 문서가 결재를 기다립니다.")]


def join(organisation):
    organisation.notifications = notifications = Notifications(organisation)
    for number, (system, title, contents) in enumerate(FIRST_NOTIFICATIONS, 1):
        notifications.found(next(iter(organisation.people.by_id)), system, title, contents, number)

    def synchronise(person, body):
        return notifications.page_of(person.user_id, body["notiEventOffset"], body.get("limit", ON_A_PAGE))

    def mark_read(person, body):
        notifications.mark_read(person.user_id, body["notiCode"])
        return {}

    def mark_all_read(person, _):
        notifications.mark_read(person.user_id, list(notifications.of[person.user_id]))
        return {"dateTime": now_ms(), "eventId": notifications.last_event_id}

    def delete(person, body):
        notifications.delete(person.user_id, body["notiCode"])
        return {}

    for path, answer in {"syncnoti": synchronise, "readnoti": mark_read, "readallnoti": mark_all_read,
                         "deletenoti": delete}.items():
        organisation.rest.serve(f"/api/noti/{path}", answer)


class Notifications(Box):
    def __init__(self, organisation):
        super().__init__(organisation, member="noti", domains=["noti"])
        self.of = defaultdict(dict)  # by user id, then by code: those that aren't deleted

    @property
    def last_event_id(self):
        return self._last_number

    def found(self, user_id, system, title, contents, number):
        """One that has been there from the beginning."""
        noti = self._make(user_id, system, title, contents, number, FOUNDED + number * DAY)
        self._note("ADD", user_id, noti, number)

    def send(self, user_id, title, contents="", system="approval"):
        with self._lock:
            noti = self._make(user_id, system, title, contents, self._next_number(), now_ms())
            self._tell(SENT, "ADD", user_id, noti)
        return noti["notiCode"]

    def mark_read(self, user_id, codes):
        with self._lock:
            for code in codes:
                if code in self.of[user_id]:
                    self.of[user_id][code]["read"] = 1
                    self._tell(READ, "READ", user_id, {"notiCode": code})

    def delete(self, user_id, codes):
        with self._lock:
            for code in codes:
                if self.of[user_id].pop(code, None):
                    self._tell(DELETED, "DEL", user_id, {"notiCode": code})

    def _make(self, user_id, system, title, contents, number, date):
        noti = {"notiCode": f"noti{number}", "systemCode": system, "systemName": SYSTEMS[system],
                "senderName": SYSTEMS[system], "notiTitle": title, "notiContents": contents, "linkUrl": "",
                "alertType": "", "sendDate": date, "read": 0}
        self.of[user_id][noti["notiCode"]] = noti
        return dict(noti)
