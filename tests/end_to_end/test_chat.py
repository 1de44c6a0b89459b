import os
import time

import processes
from fixture import EndToEndTest
from installation import Installation

REFUSED = {"rest": {"/api/comm/sync": 503}}


class Chat(EndToEndTest):
    def sign_in_with_own_messenger(self, login_id):
        folder = self.folder / login_id
        folder.mkdir()
        messenger = Installation(folder, os.environ["MORVANE_BUILD"], self.organisation).start()
        self.addCleanup(self.assert_ends_well, messenger)
        page = self.sign_in_and_catch_up(messenger, login_id)
        page.run("""window.chats = []; addEventListener('message', ({ data }) => {
            if (data.command == 'SendChatEvent') chats.push(data.data.contents);
        })""")
        return page

    def test_a_message_shows_on_both_screens(self):
        hana, duri = self.sign_in_with_own_messenger("hana"), self.sign_in_with_own_messenger("duri")
        for sender, contents in ((hana, "안녕 두리"), (duri, "안녕 하나"), (hana, "점심?")):
            self.assertEqual(sender.answer("sendChat", channelCode="r1", contents=contents)["errorCode"], 0)
            for page in (hana, duri):
                page.wait_for(f"chats.at(-1) == '{contents}'")
        for page in (hana, duri):
            self.assertEqual(page.run("chats"), ["안녕 두리", "안녕 하나", "점심?"])
            self.assertEqual(page.answer("readChat", channelCode="r1"), {"channelCode": "r1"})


class Memory:
    """What the messenger still knows, in both ways of synchronising."""

    def read(self, page, room, count=50):
        chats = page.answer("getChatList", channelCode=room.code, limit=count)["chats"]
        return [chat["contents"] for chat in reversed(chats)]

    def wait_for_chats(self, page, room, expected):
        processes.wait_until(lambda: self.read(page, room, len(expected)) == expected, f"the chats are {expected}")

    def list_rooms(self, page):
        return [room["channelCode"] for room in page.answer("getChannelList")["channels"]]

    def test_messages_are_there_after_a_restart_in_which_the_server_refuses_to_synchronise(self):
        room = self.organisation.rooms.by_code["r1"]
        first = self.start_messenger()
        page = self.sign_in_and_catch_up(first)
        page.answer("sendChat", channelCode=room.code, contents="누구 있어요?")
        processes.wait_until(lambda: room.chats[-1]["sendUserId"] != "u1", "a colleague answers")
        conversation = ["누구 있어요?", room.chats[-1]["contents"]]
        self.wait_for_chats(page, room, conversation)
        self.assertEqual(first.stop(), 0)

        self.organisation.faults = REFUSED
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.assertEqual(self.read(page, room, 2), conversation)
        self.assertIn(room.code, self.list_rooms(page))

    def test_who_has_left_a_room_can_be_taken_back(self):
        rooms = self.organisation.rooms
        room = rooms.by_code["r1"]
        first = self.start_messenger()
        page = self.sign_in_and_catch_up(first)
        page.answer("removeChannelMember", channelCode=room.code)
        self.assertNotIn("u1", room.members)
        self.assertNotIn(room.code, self.list_rooms(page))
        rooms.send(room, "u2", "하나 씨가 없네요")
        time.sleep(0.01)  # what was sent in the same millisecond would belong to both times

        rooms.add_members(room, "u2", ["u1"])
        rooms.send(room, "u2", "다시 환영해요")
        self.wait_for_chats(page, room, ["다시 환영해요"])
        processes.wait_until(lambda: room.code in self.list_rooms(page), "the room is in the list again")
        self.assertEqual(first.stop(), 0)

        page = self.sign_in_and_catch_up(self.start_messenger())
        self.assertEqual(self.read(page, room), ["다시 환영해요"])
        self.assertIn(room.code, self.list_rooms(page))


class MemoryTheOrdinaryWay(Memory, EndToEndTest):
    pass


class MemoryWithNumberedChanges(Memory, EndToEndTest):
    organisation_options = {"numbered": True}

    def test_nothing_is_missing_when_the_server_stops_numbering(self):
        rooms = self.organisation.rooms
        room = rooms.by_code["r1"]
        page = self.sign_in_and_catch_up(self.start_messenger())
        rooms.send(room, "u2", "번호가 있는 메시지")
        self.wait_for_chats(page, room, ["번호가 있는 메시지"])

        self.organisation.generation = None
        self.organisation.kel.drop_connections()
        rooms.send(room, "u2", "연결이 끊긴 사이의 메시지")
        self.wait_for_chats(page, room, ["번호가 있는 메시지", "연결이 끊긴 사이의 메시지"])
        rooms.send(room, "u2", "번호가 없는 메시지")
        self.wait_for_chats(page, room, ["연결이 끊긴 사이의 메시지", "번호가 없는 메시지"])
