"""Which servers a link may name."""

import json
import socket

import widgets
from processes import be_patient
from remote_fixture import RemoteControlTest


class Servers(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop()
        self.server = self.keep(socket.create_server(("127.0.0.1", 0)))
        self.server.settimeout(be_patient(10))
        self.address = f"https://127.0.0.1:{self.server.getsockname()[1]}"

    def follow_link(self, kind):
        return self.start_remote(f"qzremote://{kind}?nonce=secret&be={self.address}", desktop=self.desktop)

    def test_hear_nothing_when_nobody_vouches_for_them(self):
        for kind in ("view", "host"):
            remote = self.follow_link(kind)
            widgets.wait_for(self.desktop, "확인되지 않은 서버")
            remote.stop()
        self.server.settimeout(0)
        with self.assertRaises(BlockingIOError):
            self.server.accept()

    def test_are_asked_when_the_messenger_knows_them(self):
        trusted = self.installation.home / ".local/share/org.morvane.talk/remote/trusted_servers.json"
        trusted.parent.mkdir(parents=True)
        trusted.write_text(json.dumps({"version": 1, "servers": [self.address]}))
        self.follow_link("view")
        self.server.accept()[0].close()
