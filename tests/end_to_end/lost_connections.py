"""What must hold when connections drop, in whichever way the servers tell of changes."""

import random

import processes

DROPS, CHATS_BETWEEN = 10, 1000


class LostConnections:
    organisation_options = {"rooms": 2, "chats": 0}

    def test_no_message_is_missing_or_there_twice_whenever_the_connection_drops(self):
        rooms, kel = self.organisation.rooms, self.organisation.kel
        room, chance = rooms.by_code["r1"], random.Random(7)
        page = self.sign_in_and_catch_up(self.start_messenger())
        for _ in range(DROPS):
            processes.wait_until(lambda: kel.is_signed_in("u1"), "the messenger comes back", 60)
            drop = chance.randrange(CHATS_BETWEEN)
            for number in range(CHATS_BETWEEN):
                rooms.send(room, "u2", f"메시지 {number}")
                if number == drop:
                    kel.drop_connections()

        sent = [chat["chatCode"] for chat in room.chats]

        def stored():
            chats = page.answer("getChatList", channelCode="r1", limit=2 * len(sent))["chats"]
            return [chat["chatCode"] for chat in reversed(chats)]

        try:
            processes.wait_until(lambda: len(stored()) >= len(sent), "all messages arrive", 60)
        finally:
            self.assertEqual(stored(), sent)
