import os

import processes
from fixture import EndToEndTest
from forwarder import Forwarder
from installation import Installation
from logind import Logind
from lost_connections import LostConnections


class LostConnectionsTheOrdinaryWay(LostConnections, EndToEndTest):
    pass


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
        self.logind.tell("lock")
        for forwarder in self.forwarders:
            forwarder.forget_connections()
        self.logind.tell("unlock")
        processes.wait_until(lambda: self.organisation.heard.count("HI u1") == 2, "it signs in again", 15)
        self.assertEqual(page.ask("openUserDetail", userId="nobody")[1]["errorMessage"], "There is no such person")
