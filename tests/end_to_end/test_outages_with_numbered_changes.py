import time

import processes
from fixture import EndToEndTest
from outages import OUTAGE, Outages

SNAPSHOT = "/api/comm/syncseq/snapshot"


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

    def test_messages_show_at_once_and_once_while_their_room_comes_from_a_silent_server(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        page.run("""
            shown = [];
            addEventListener('message', ({ data }) => {
                if (data.command == 'SendChatEvent') shown.push(data.data.contents);
            });""")
        self.organisation.faults = {"rest": {SNAPSHOT: "silence"}}
        self.organisation.heard.clear()
        room = self.rooms.make("u2", "GROUP", "점심", ["u1", "u2"])
        self.rooms.send(room, "u2", "1층에서 봐요")
        processes.wait_until(lambda: f"POST {SNAPSHOT}" in self.organisation.heard, "the room is fetched")
        self.rooms.send(room, "u2", "비가 오네요")
        page.wait_for("shown.length == 2", 10)
        self.assertEqual(self.read(page, room), [chat["chatCode"] for chat in room.chats])
        self.organisation.faults = {}
        self.organisation.kel.drop_connections()
        self.assert_nothing_is_missing(page)
        self.assertEqual(page.run("shown"), ["1층에서 봐요", "비가 오네요"])
