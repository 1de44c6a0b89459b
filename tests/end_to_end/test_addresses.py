import os
import socket

from fixture import EndToEndTest
from forwarder import Forwarder
from installation import Installation
from trial import pages
from trial.rest import PAGE
from trial.web import Answer


class Addresses(EndToEndTest):
    """The installation knows an old address of the server, whose settings name the one that counts."""

    def setUp(self):
        super().setUp()
        self.address = self.organisation.web.address
        self.forwarder = self.keep(Forwarder(self.organisation.web.port))
        self.old_address = self.organisation.addresses["rest"] = f"https://localhost:{self.forwarder.port}"
        self.organisation.settings["quorvel.rest.base-url"] = self.address
        self.installation = Installation(self.folder, os.environ["MORVANE_BUILD"], self.organisation)
        self.installation.variables["QT_QPA_PLATFORM"] = "offscreen"  # of the desktop, only the keyring is needed
        self.desktop = self.open_desktop()

        self.start()
        with self.messenger.page() as page:
            page.sign_in("hana")
        self.assert_works_at(self.address)

    def start(self):
        self.messenger = self.start_messenger(desktop=self.desktop)

    def start_anew(self):
        self.assertEqual(self.messenger.stop(), 0)
        self.start()

    def assert_works_at(self, address, folder="/static/qz"):
        """The user is in, and what he does in a window beside the main one reaches the server."""
        page = self.keep(self.messenger.page(f"{address}{folder}/index.html"))
        page.wait_for_view("main")
        page.click_when_there("#rooms [data-channel-code=r2]")
        page.wait_for("document.querySelector('#chats .chat') != null")
        page.click("#pop-out")
        room = self.keep(self.messenger.page(f"{address}{folder}/chat.html"))
        room.wait_for("document.querySelector('#chats .chat') != null")
        count = room.run("document.querySelectorAll('#chats .mine').length")
        room.run("document.querySelector('#chat-text').value = '안녕하세요'")
        room.run("document.querySelector('#composer').requestSubmit()")
        room.wait_for(f"document.querySelectorAll('#chats .mine').length > {count}")

    def test_a_wrong_one_in_the_settings_keeps_nobody_out(self):
        self.organisation.settings["quorvel.rest.base-url"] = "https://localhost:1"
        for _ in range(2):  # the first gets it, and the second has it
            self.start_anew()
            self.assert_works_at(self.old_address)
        self.organisation.settings["quorvel.rest.base-url"] = self.address
        self.start_anew()
        self.assert_works_at(self.address)

    def test_the_installations_own_may_be_switched_off(self):
        self.forwarder.close()
        self.start_anew()
        self.assert_works_at(self.address)
        # A firewall may swallow what goes there: from now on nobody asks there first.
        with socket.create_server(("127.0.0.1", self.forwarder.port)) as silent:
            self.start_anew()
            self.assert_works_at(self.address)
            silent.setblocking(False)
            self.assertRaises(BlockingIOError, silent.accept)

    def test_a_skin_that_the_server_lacks_is_forgotten(self):
        with self.messenger.page() as page:
            page.answer("broadcastSkin", skinId="gone")
        self.start_anew()
        self.assert_works_at(self.address)

    def serve_version(self, version, answer=None):
        """The front end lies there, too; or there is this in its place."""
        folder = f"{pages.ADDRESS}{version}/"
        self.organisation.settings["FRONTEND_VERSION"] = version
        self.organisation.web.serve(
            folder, lambda request: answer or pages.find(request.path.replace(folder, pages.ADDRESS)))

    def test_a_version_that_the_server_has_removed_is_left_out_until_there_is_another(self):
        for version, status in (("ver-1", 403), ("ver-2", 200)):
            with self.subTest(status):
                self.serve_version(version)
                self.start_anew()
                self.assert_works_at(self.address, f"/static/qz/{version}")
                self.serve_version(version, Answer(status, PAGE, "text/html; charset=utf-8"))
                self.start_anew()
                self.assert_works_at(self.address)
