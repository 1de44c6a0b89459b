"""What the end-to-end tests have in common. Run them by `script/test -R end_to_end`, or a single one by hand:

    PYTHONPATH=.:tests/driving:tests/end_to_end MORVANE_BUILD=$PWD/build/dev python3 -m unittest test_window.Window
"""

import os
import tempfile
import unittest
from pathlib import Path

import processes
from desktop import Desktop
from installation import Installation
from trial.organisation import Organisation


class EndToEndTest(unittest.TestCase):
    """Each test has an organisation, an installation and, once it asks for one, a desktop of its own."""

    organisation_options = {}

    def setUp(self):
        self.folder = Path(self.keep(tempfile.TemporaryDirectory(prefix="morvane")))
        self.organisation = self.keep(Organisation(self.folder / "organisation", **self.organisation_options))
        self.installation = Installation(self.folder, os.environ["MORVANE_BUILD"], self.organisation)

    def keep(self, resource):
        """Until the end of the test."""
        return self.enterContext(resource)

    def open_desktop(self, **how):
        return self.keep(Desktop(**how))

    def start_messenger(self, *arguments, desktop=None, installation=None):
        """The test fails when the program, asked to end at the latest now, doesn't end in order."""
        messenger = (installation or self.installation).start(*arguments, desktop=desktop and desktop.environment)
        self.addCleanup(self.assert_ends_well, messenger)
        return messenger

    def sign_in_and_catch_up(self, messenger, login_id="hana"):
        """The program's page, once its rooms have caught up."""
        page = self.keep(messenger.page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        self.assertEqual(page.ask("login", userId=login_id, password="trial")[0], "Resolve")
        processes.wait_until(
            lambda: "chatReady" in page.answer("getSyncStatus")["completed"], "the chats are there", 120)
        return page

    def assert_ends_well(self, messenger):
        """The sanitizers end the program with a code of their own when they found a fault or a leak."""
        if not messenger.was_killed:
            self.assertEqual(messenger.stop(), 0)
