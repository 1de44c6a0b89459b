import time

import processes
from fixture import EndToEndTest
from outages import OUTAGE, Outages


class OutagesWithNumberedChanges(Outages, EndToEndTest):
    organisation_options = Outages.organisation_options | {"numbered": True}

    def test_while_the_chats_come_for_the_first_time(self):
        self.rest.go_down(OUTAGE, "/api/comm/syncseq/diff")
        page = self.sign_in()
        self.wait_for_outage()
        self.assert_nothing_is_missing(page)

    def test_behind_a_push_that_was_lost(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.organisation.faults = {"kel": "pushes lost"}
        self.send_everywhere("알림이 사라진 메시지")
        self.organisation.faults = {"rest": {"/api/": 503}}
        self.send_everywhere("장애 중의 메시지")
        time.sleep(OUTAGE)
        room = self.rooms.by_code["r1"]
        processes.wait_until(lambda: self.read(page, room)[-1] == room.chats[-1]["chatCode"], "what follows it shows")
        self.organisation.faults = {}
        self.assert_nothing_is_missing(page)
