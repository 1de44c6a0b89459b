import subprocess
import time
from pathlib import Path
from urllib.parse import unquote

import processes
import widgets
from live_viewer import IS_SHOWN, VIEWER_PAGE
from processes import wait_until
from remote_fixture import RemoteControlTest


class CopiedFiles(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop()
        self.start_clipboard_manager()
        self.remote = self.start_session(desktop=self.desktop)
        self.page = self.keep(self.remote.page(VIEWER_PAGE))
        self.page.wait_for(IS_SHOWN)
        wait_until(lambda: "file" in self.host.lines, "the line for files is there")

    def start_clipboard_manager(self):
        """It keeps what programs leave to it when they end. Without the variable, they would tell of their widgets on the
        session bus that it has to itself."""
        manager = processes.start(["dbus-run-session", "--", "xfsettingsd", "--no-daemon"],
                                  env=self.installation.environment(self.desktop.environment) | {"NO_AT_BRIDGE": "1"},
                                  stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        self.addCleanup(processes.stop, manager)

    def paste(self):
        """What another program gets, by name."""
        urls = self.desktop.run("xclip", "-selection", "clipboard", "-t", "text/uri-list", "-o").split()
        files = [Path(unquote(url.removeprefix("file://"))) for url in urls]
        return {file.name: file.read_bytes() for file in files}

    def test_are_offered_once(self):
        self.wait_for_heard("HELLO viewer file")  # what is copied earlier is none of the session's
        report = self.folder / "보고서 #1.pdf"
        report.write_bytes(b"report")
        self.copy(report)
        wait_until(lambda: self.host.files.received == {report.name: b"report"}, "it is on the other side")
        time.sleep(2.5)
        self.copy(report)
        time.sleep(2.5)
        self.assertEqual(self.host.files.ended, ["received"])

    def test_can_be_pasted_elsewhere_also_when_the_program_has_ended(self):
        self.host.offer_files({"공장 사진.jpg": b"photo"}, mode="clipboard")
        widgets.press(self.desktop, "수락")
        wait_until(lambda: self.paste() == {"공장 사진.jpg": b"photo"}, "another program gets it")
        self.remote.stop()
        wait_until(lambda: self.paste() == {"공장 사진.jpg": b"photo"}, "another program still gets it")
