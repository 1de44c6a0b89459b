"""What the end-to-end tests of remote control have in common."""

import os
import re
import subprocess
import sys
import time

import processes
from fixture import EndToEndTest
from live_viewer import LiveViewer
from processes import wait_until
from trial.remote_control import HOST, VIEWER
from trial.remote_host import RemoteHost

WINDOW = "QZ Remote.*"  # followed by what it shows


def shows_pc(desktop):
    """The colleague's: it has a white window above a dark bar."""
    left, top, width, height = desktop.place_of(desktop.wait_for_window(WINDOW))
    above, below = desktop.colours_at((left + width // 2, top + height // 2), (left + width // 2, top + height - 10))
    return sum(above) > 700 and sum(below) < 200


class RemoteControlTest(EndToEndTest):
    organisation_options = {"people": 20, "rooms": 4, "chats": 2}

    def setUp(self):
        super().setUp()
        self.addCleanup(self.assert_logs_hold_no_secret)
        self.addCleanup(self.print_logs_of_failure)

    def start_remote(self, *arguments, desktop=None, fault=None, **how):
        """It must end in order, like the messenger."""
        self.organisation.faults = fault or {}
        self.log = self.folder / f"remote-{time.monotonic_ns()}.log"
        with self.log.open("w") as log:
            remote = self.installation.start_remote(*arguments, desktop=desktop and desktop.environment, stderr=log, **how)
        self.addCleanup(self.assert_ends_well, remote)
        return remote

    def run(self, result=None):
        self.result = result
        return super().run(result)

    def print_logs_of_failure(self):
        """Some are seen once in a hundred runs."""
        if any(test.id().startswith(self.id()) for test, _ in self.result.failures + self.result.errors):
            for log in sorted(self.folder.glob("remote-*.log")):
                print(log.name, log.read_text(errors="replace"), sep="\n", file=sys.stderr)

    def assert_logs_hold_no_secret(self):
        logs = "\n".join(file.read_text(errors="replace") for file in self.folder.rglob("*.log"))
        # A number isn't told by a time that happens to end with it.
        self.assertEqual([secret for secret in self.organisation.remote_control.secrets
                          if re.search(rf"(?<![\w.]){re.escape(secret)}(?!\w)", logs)], [])

    def start_program(self, name):
        """One of the small ones for tests."""
        program = self.keep(processes.start(
            [f"{os.environ['MORVANE_BUILD']}/bin/{name}"], stdout=subprocess.PIPE,
            env=self.installation.environment(self.desktop.environment)))
        self.addCleanup(program.kill)
        return program

    def make_link(self):
        """To a session in which nobody has shown up yet."""
        self.secrets = self.organisation.remote_control.found("u1", "u2")
        return f"qzremote://view?nonce={self.secrets[VIEWER]}"

    def start_session(self, **how):
        """In which the program shows a colleague's PC."""
        link = self.make_link()
        self.host = RemoteHost(self.organisation, self.secrets[HOST])
        return self.start_remote(link, **how)

    def learn_number(self):
        """That of a guest, once his program shows one. Returns the secret that opens his PC."""
        backend = self.organisation.remote_control
        wait_until(lambda: backend.guest_code, "there is a number")
        secret = backend.find_guest(self.organisation.people.by_id["u1"], backend.guest_code)
        backend.guest_code = None
        return secret

    def open_viewer(self, secret, desktop=None):
        return self.keep(LiveViewer(self.folder, self.organisation, secret, desktop))

    def wait_for_log(self, text):
        wait_until(lambda: text in self.log.read_text(), text)

    def wait_for_heard(self, text):
        wait_until(lambda: text in self.organisation.heard, text)

    def copy(self, *files):
        """As a file manager does."""
        self.desktop.run("sh", "-c", 'printf "%s\\r\\n" "$@" | xclip -selection clipboard -t text/uri-list >/dev/null', "sh",
                         *(file.as_uri() for file in files))
