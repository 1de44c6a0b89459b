import random

import processes
from fixture import EndToEndTest

REFUSED = {"rest": {"/api/noti/sync": 503}}
COUNT, DROPS = 100, 3


class NotificationBox:
    """In both ways of synchronising."""

    organisation_options = {"people": 20, "rooms": 1, "chats": 5}

    def stored(self, page):
        """The marks by their codes."""
        notis = []
        while more := page.answer("loadMoreNotis", offset=len(notis), limit=200)["notis"]:
            notis += more
        return {noti["notiCode"]: noti["read"] for noti in notis}

    def server_has(self):
        return {code: noti["read"] for code, noti in self.organisation.notifications.of["u1"].items()}

    def change_one(self, chance, page):
        """On another device of hers, or here, where it may fail without a line."""
        notifications, code = self.organisation.notifications, chance.choice(list(self.server_has()))
        chance.choice([lambda: notifications.mark_read("u1", [code]), lambda: notifications.delete("u1", [code]),
                       lambda: page.ask("readNoti", notiCode=code), lambda: page.ask("deleteNoti", notiCode=[code])])()

    def test_server_and_program_have_the_same_ones_whenever_the_line_drops_and_also_without_synchronisation(self):
        kel, chance = self.organisation.kel, random.Random(7)
        messenger = self.start_messenger()
        page = self.sign_in_and_catch_up(messenger)
        drops = set(chance.sample(range(COUNT), DROPS))
        for number in range(COUNT):
            if number in drops:
                processes.wait_until(lambda: kel.is_signed_in("u1"), "the messenger comes back", 60)
                kel.drop_connections()
            self.organisation.notifications.send("u1", f"알림 {number}")
            self.change_one(chance, page)
        try:
            processes.wait_until(lambda: self.stored(page) == self.server_has(), "both have the same", 60)
        finally:
            self.assertEqual(self.stored(page), self.server_has())

        self.assertEqual(messenger.stop(), 0)
        self.organisation.faults = REFUSED
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.assertEqual(page.answer("syncNoti")["counts"]["total"], len(self.server_has()))
        self.assertEqual(self.stored(page), self.server_has())


class NotificationBoxTheOrdinaryWay(NotificationBox, EndToEndTest):
    pass


class NotificationBoxWithNumberedChanges(NotificationBox, EndToEndTest):
    organisation_options = NotificationBox.organisation_options | {"numbered": True}
