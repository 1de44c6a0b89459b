"""One's own PC that waits for weeks, while updates exchange its program."""

import os
import shutil

from own_pc import WAITING_ROOM, OwnPcTest
from processes import processes_with, wait_until
from remote_fixture import WINDOW


class Replaced(OwnPcTest):
    def test_gives_way_to_the_newer_version_that_the_backend_wants(self):
        self.leave_code()
        former = self.start_remote(desktop=self.desktop, fault={"own devices": {"hold": 1}})
        self.wait_for_pc()
        self.desktop.run("xdotool", "key", "alt+F4")
        wait_until(lambda: not self.desktop.visible_window(WINDOW), "it is in the tray")

        self.addCleanup(self.installation.stop)
        self.exchange_versions()
        self.organisation.faults = {"rest": {WAITING_ROOM: 426}}
        self.assertEqual(former.process.wait(20), 0)
        self.organisation.faults = {}
        self.forget_pc()
        self.wait_for_pc(40)
        self.assertEqual(len(processes_with(self.installation.remote_program)), 1)
        self.assertFalse(self.desktop.visible_window(WINDOW))

    def exchange_versions(self):
        """As the updater does."""
        current = self.installation.program.parent
        former = current.with_name("next")
        os.rename(current, former)
        shutil.copytree(former, current)
