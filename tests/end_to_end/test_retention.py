import random
import time
from datetime import date, datetime, timedelta, timezone

import processes
from fixture import EndToEndTest

ROOMS, CHATS, KILLS = 40, 200, 3
ORGANISATIONS_TIME = timezone(timedelta(hours=9))
CUTOFF = datetime(2020, 1, 4, tzinfo=ORGANISATIONS_TIME)  # in the middle of what was ever said


def is_unread(room, chat):
    """Who writes has read what was said before."""
    own_dates = [own["sendDate"] for own in room.chats if own["sendUserId"] == "u1"]
    return chat["sendUserId"] != "u1" and chat["sendDate"] > max(room.read_until["u1"], *own_dates)


class Retention(EndToEndTest):
    organisation_options = {"people": 20, "rooms": ROOMS, "chats": CHATS}

    def keep_since(self, page, first_day, scope="all"):
        """What is older goes; None keeps everything. The program's answer."""
        today = datetime.now(ORGANISATIONS_TIME).date()
        days = (today - first_day).days + 1 if first_day else 0
        rule = {"days": days, "scope": scope, "basis": "calendarDay"}
        return page.answer("setLocalRetention", v=1, device="pc", basis="rolling24h", userId="u1", source="user",
                           locked=False, chat=rule, message=rule, noti=rule)

    def stored_chats(self, page):
        """The codes by room."""
        return {code: [chat["chatCode"] for chat in page.answer("getChatList", channelCode=code, limit=2 * CHATS)["chats"]]
                for code in self.organisation.rooms.by_code}

    def expected_chats(self, stays):
        return {room.code: [chat["chatCode"] for chat in reversed(room.chats) if stays(room, chat)]
                for room in self.organisation.rooms.by_code.values()}

    def wait_for_chats(self, page, stays):
        expected = self.expected_chats(stays)
        try:
            processes.wait_until(lambda: self.stored_chats(page) == expected, "the others are deleted", 60)
        finally:
            self.assertEqual(self.stored_chats(page), expected)

    def assert_rooms_show_what_is_left(self, page):
        shown = {room["channelCode"]: room for room in page.answer("getChannelList")["channels"]}
        for code, history in self.organisation.rooms.by_code.items():
            with self.subTest(code):
                room = shown[code]
                self.assertEqual(room["lastChat"], history.chats[-1]["contents"])
                self.assertEqual(room["unreadCount"], sum(is_unread(history, chat) for chat in history.chats))

    def test_exactly_what_is_too_old_goes_and_what_is_unread_may_stay(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.assertEqual(self.keep_since(page, CUTOFF.date()), {"errorCode": 0})
        cutoff = 1000 * CUTOFF.timestamp()
        self.wait_for_chats(page, lambda _, chat: chat["sendDate"] >= cutoff)
        self.assert_rooms_show_what_is_left(page)
        notes = page.answer("syncMessage")["messages"]
        self.assertEqual({note["messageCode"] for note in notes}, {"n3"})
        self.assertEqual({noti["notiCode"] for noti in page.answer("loadMoreNotis")["notis"]}, {"noti3"})

        self.keep_since(page, date(2021, 1, 1), scope="read")
        self.wait_for_chats(page, is_unread)

    def test_who_chooses_it_on_the_own_profile_sees_in_all_lists_what_is_left(self):
        page = self.keep(self.start_messenger().page())
        page.sign_in("hana")
        page.wait_for("document.querySelectorAll('#rooms .role').length > 1")
        self.organisation.rooms.send(self.organisation.rooms.by_code["r1"], "u2", "새 메시지")
        page.click("#rooms [data-channel-code=r1]")
        page.wait_for("document.querySelectorAll('#chats .chat').length > 1")
        page.click("#me")
        page.wait_for("document.querySelector('#retention') != null")
        for name in ("chat", "message", "noti"):
            page.run(f"""(() => {{
                const choice = document.querySelector('#retention [name={name}]');
                choice.value = 365;
                choice.dispatchEvent(new Event('change'));
            }})()""")
        page.wait_for("[...document.querySelectorAll('#rooms .role')].map((line) => line.innerText).join('') == '새 메시지'")
        page.wait_for("document.querySelectorAll('#message-lines .line, #notification-lines .line').length == 0")
        page.click("#rooms [data-channel-code=r1]")
        page.wait_for("document.querySelectorAll('#chats .chat').length == 1")

    def test_nothing_goes_before_a_connection_has_synchronised(self):
        with self.start_messenger() as messenger:
            self.sign_in_and_catch_up(messenger)
        self.organisation.faults = {"rest": {"/api/comm/sync": "silence"}}
        page = self.keep(self.start_messenger().page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        page.answer("login", userId="hana", password="trial")
        self.keep_since(page, CUTOFF.date())
        processes.wait_until(lambda: "POST /api/comm/syncchannel" in self.organisation.heard, "it asks for the rooms")
        time.sleep(1)
        self.assertEqual(self.stored_chats(page), self.expected_chats(lambda *_: True))

        self.organisation.faults = {}
        self.organisation.kel.drop_connections()
        self.wait_for_chats(page, lambda _, chat: chat["sendDate"] >= 1000 * CUTOFF.timestamp())

    def test_a_messenger_killed_meanwhile_ends_with_the_same_messages(self):
        chance = random.Random(1)
        for _ in range(KILLS):
            messenger = self.start_messenger()
            self.keep_since(self.sign_in_and_catch_up(messenger), CUTOFF.date())
            time.sleep(chance.random() / 10)
            messenger.kill()
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.keep_since(page, CUTOFF.date())
        self.wait_for_chats(page, lambda _, chat: chat["sendDate"] >= 1000 * CUTOFF.timestamp())
        self.assert_rooms_show_what_is_left(page)

    def test_a_policy_that_keeps_more_stops_it(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.keep_since(page, date(2021, 1, 1))
        processes.wait_until(lambda: not page.answer("getChatList", channelCode="r1")["chats"], "the first room is empty")
        self.keep_since(page, None)
        left = self.stored_chats(page)
        self.assertTrue(any(left.values()))
        time.sleep(1)
        self.assertEqual(self.stored_chats(page), left)
