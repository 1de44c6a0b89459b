"""Another user of the PC doesn't get in by what he sees and reaches there."""

import os
import unittest

import other_user
from installation import Installation
from own_pc import OwnPcTest
from processes import wait_until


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
