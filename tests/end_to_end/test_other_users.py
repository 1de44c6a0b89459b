"""Another user of the PC doesn't get in by what he sees and reaches there."""

import os
import unittest
from pathlib import Path

import other_user
import widgets
from installation import Installation
from own_pc import OwnPcTest
from processes import command_line_of, processes_of, processes_with, wait_until
from remote_fixture import RemoteControlTest, shows_pc
from trial.remote_control import VIEWER


@unittest.skipUnless(other_user.CAN_BE_PLAYED, "only root can play him")
class OwnPc(OwnPcTest):
    def test_becomes_nobody_elses_while_its_user_signs_in(self):
        # The messenger is the browser, too. What browsers keep in their caches is their own affair.
        installation = Installation(self.folder / "browser", os.environ["MORVANE_BUILD"], self.organisation)
        page = self.keep(self.start_messenger(installation=installation).page())
        page.sign_in("hana")
        page.click_when_there("#rooms [data-channel-code=r1]")
        onlooker = self.keep(other_user.Onlooker(self.folder / "seen"))
        self.start_remote("qzremote://own", desktop=self.desktop)
        self.press("SsoQZ 로그인")
        address = wait_until(lambda: self.opened.exists() and self.opened.read_text().strip(), "the browser is open")

        self.backend.browser_user_id = "u2"
        reached = other_user.visit(address)
        for link in {reached, address}:
            self.let_messenger_fetch(page, link)

        self.backend.browser_user_id = "u1"
        page.run(f"location.href = '{address}'")
        page.wait_for("document.title == '로그인 완료'")
        self.assertEqual(self.wait_for_pc().owner_id, "u1")
        self.assertEqual(onlooker.find(self.organisation.remote_control.secrets), [])

    def let_messenger_fetch(self, page, link):
        """For the preview of a chat."""
        page.run("heard = []; addEventListener('message', ({ data }) => heard.push(data.event))")
        self.organisation.rooms.send(self.organisation.rooms.by_code["r1"], "u2", link)
        page.wait_for("heard.includes('httpResponse')")


class Links(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop()

    def test_of_the_messenger_to_a_colleagues_pc_are_never_seen(self):
        page = self.keep(self.start_messenger(desktop=self.desktop).page())
        page.sign_in("hana")
        page.click_when_there("#rooms [data-channel-code=r2]")
        page.wait_for("document.querySelector('#remote-control').offsetParent != null")
        self.addCleanup(self.installation.stop)
        onlooker = self.keep(other_user.Onlooker(self.folder / "seen"))
        page.click("#remote-control")
        wait_until(lambda: shows_pc(self.desktop), "the colleague's desktop is there")

        secrets = self.organisation.remote_control.secrets
        self.assertEqual(onlooker.find(secrets), [])
        (remote,) = processes_with(self.installation.remote_program)
        for process in processes_of(remote)[1:]:
            variables = Path(f"/proc/{process}/environ").read_text()
            self.assertEqual([secret for secret in secrets if len(secret) >= 8 and secret in variables], [])

    def test_that_others_have_opened_are_soon_hidden(self):
        ticket = "ticket-of-the-portal"
        messenger = self.start_messenger(f"varnetalk://open?t={ticket}")
        remote = self.start_session(desktop=self.desktop, by_browser=True)
        widgets.press(self.desktop, "예")
        self.keep(messenger.page()).wait_for_view("sign-in")
        wait_until(lambda: shows_pc(self.desktop), "the colleague's desktop is there")
        for program in (messenger, remote):
            for process in processes_of(program.process.pid):
                for secret in (ticket, self.secrets[VIEWER]):
                    self.assertNotIn(secret.encode(), command_line_of(process))
