import os
import random

import processes
from fixture import EndToEndTest
from forwarder import Forwarder
from installation import Installation
from logind import Logind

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


class LostConnectionsTheOrdinaryWay(LostConnections, EndToEndTest):
    pass


class LostConnectionsWithNumberedChanges(LostConnections, EndToEndTest):
    organisation_options = LostConnections.organisation_options | {"numbered": True}


class ForgottenConnections(EndToEndTest):
    """A firewall has forgotten all connections to the servers, and tells nobody."""

    def setUp(self):
        super().setUp()
        addresses = self.organisation.addresses
        self.forwarders = [self.keep(Forwarder(int(addresses[server].split(":")[-1]))) for server in ("rest", "kel")]
        rest, kel = self.forwarders
        addresses |= {"rest": f"https://localhost:{rest.port}", "kel": f"localhost:{kel.port}"}
        self.installation = Installation(self.folder, os.environ["MORVANE_BUILD"], self.organisation)
        self.logind = self.keep(Logind())
        self.installation.variables |= self.logind.environment

    def test_holds_up_nobody_who_comes_back_to_the_machine(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        for forwarder in self.forwarders:
            forwarder.forget_connections()
        self.logind.tell("unlock")
        processes.wait_until(lambda: self.organisation.heard.count("HI u1") == 2, "it signs in again", 15)
        self.assertEqual(page.ask("openUserDetail", userId="nobody")[1]["errorMessage"], "There is no such person")
