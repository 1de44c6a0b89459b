import time

import processes
from fixture import EndToEndTest


class Membership:
    organisation_options = {"rooms": 2, "chats": 3}

    def is_listed(self, page, room):
        return room.code in [listed["channelCode"] for listed in page.answer("getChannelList")["channels"]]

    def read(self, page, room):
        return [chat["contents"] for chat in reversed(page.answer("getChatList", channelCode=room.code)["chats"])]

    def wait_for_chats(self, page, room, contents):
        processes.wait_until(lambda: self.is_listed(page, room) and self.read(page, room) == contents,
                             f"only {contents} in the room")

    def write_without_the_user_then_take_her_back(self, room, contents):
        rooms = self.organisation.rooms
        rooms.send(room, "u2", "하나는 없지?")
        time.sleep(0.01)  # the room counts what was written in the very millisecond of the return as new
        rooms.add_members(room, "u2", ["u1"])
        rooms.send(room, "u2", contents)

    def test_a_room_that_takes_the_user_back_shows_what_was_written_since_then(self):
        rooms = self.organisation.rooms
        messenger = self.start_messenger()
        page = self.sign_in_and_catch_up(messenger)
        room = rooms.make("u2", "GROUP", "점심", ["u1", "u2"])
        rooms.send(room, "u2", "어서 와")
        self.wait_for_chats(page, room, ["어서 와"])

        for contents in ("다시 왔네", "또 왔네"):
            page.answer("removeChannel", channelCodeList=[room.code])
            self.assertFalse(self.is_listed(page, room))
            self.write_without_the_user_then_take_her_back(room, contents)
            self.wait_for_chats(page, room, [contents])

        # The same while nobody is signed in.
        messenger.stop()
        rooms.remove_member(room, "u2", "u1")
        self.write_without_the_user_then_take_her_back(room, "좋은 아침")
        self.wait_for_chats(self.sign_in_and_catch_up(self.start_messenger()), room, ["좋은 아침"])

    def test_whoever_is_invited_or_joins_a_conference_writes_there_also_after_a_restart(self):
        rooms = self.organisation.rooms
        messenger = self.start_messenger()
        page = self.sign_in_and_catch_up(messenger)
        invited = rooms.make("u2", "GROUP", "점심", ["u2", "u3"])
        rooms.add_members(invited, "u2", ["u1"])
        conference = rooms.make("u2", "CONFERENCE", "설명회", ["u2"], {"password": "열려라"})
        self.assertEqual(page.ask("joinConference", channelCode=conference.code, password="?")[0], "Reject")
        page.answer("joinConference", channelCode=conference.code, password="열려라")

        def write(page, text):
            for room in (invited, conference):
                processes.wait_until(lambda: self.is_listed(page, room), f"{room.name} is in the list")
                page.answer("sendChat", channelCode=room.code, contents=text)
                written = [chat["contents"] for chat in room.chats]
                self.assertIn(text, written)
                self.assertEqual(self.read(page, room)[:len(written)], written)

        write(page, "안녕하세요")
        messenger.stop()
        write(self.sign_in_and_catch_up(self.start_messenger()), "다시 왔어요")

    def test_a_new_name_reaches_whoever_is_there_and_whoever_comes_later(self):
        def wait_for_name(page, name):
            processes.wait_until(lambda: name in [room["channelName"] for room in page.answer("getChannelList")["channels"]],
                                 f"a room is called {name}")

        rooms = self.organisation.rooms
        messenger = self.start_messenger()
        page = self.sign_in_and_catch_up(messenger)
        rooms.rename(rooms.by_code["r1"], "u2", "아침 회의")
        wait_for_name(page, "아침 회의")
        messenger.stop()
        rooms.rename(rooms.by_code["r1"], "u2", "저녁 회의")
        wait_for_name(self.sign_in_and_catch_up(self.start_messenger()), "저녁 회의")


class MembershipTheOrdinaryWay(Membership, EndToEndTest):
    pass


class MembershipWithNumberedChanges(Membership, EndToEndTest):
    organisation_options = Membership.organisation_options | {"numbered": True}
