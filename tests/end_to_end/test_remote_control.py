import json
import os
import random
import re
import signal
import socket
import time

from fixture import EndToEndTest
from processes import wait_until
from trial.relay import HOST, VIEWER
from trial.remote_host import RemoteHost
from trial.web import Answer, WebServer

FILE_WINDOW = os.path.join(os.environ["MORVANE_BUILD"], "bin/file_window")
IS_SHOWN = "document.body.dataset.state == 'connected'"
ACCEPT = -38, 65  # the button of the first card
VIEWER_PAGE = "/static/qz/remote-viewer.html"


class RemoteControlTest(EndToEndTest):
    organisation_options = {"people": 20, "rooms": 4, "chats": 2}

    def setUp(self):
        super().setUp()
        self.log = self.folder / "remote.log"

    def start_remote(self, *arguments, desktop=None):
        """It must end in order, like the messenger."""
        with self.log.open("w") as log:
            remote = self.installation.start_remote(*arguments, desktop=desktop and desktop.environment, stderr=log)
        self.addCleanup(self.assert_ends_well, remote)
        return remote

    def start_session(self, **how):
        """In which the program shows a colleague's PC."""
        secrets = self.organisation.remote_control.found("u1", "u2")
        self.host = RemoteHost(self.organisation, secrets[HOST])
        return self.start_remote(f"qzremote://view?nonce={secrets[VIEWER]}", **how)

    def wait_for_log(self, text):
        wait_until(lambda: text in self.log.read_text(), text)

    def wait_for_heard(self, text):
        wait_until(lambda: text in self.organisation.heard, text)


class ShownPc(RemoteControlTest):
    def test_a_click_in_a_chat_opens_it(self):
        desktop = self.open_desktop()
        page = self.keep(self.start_messenger(desktop=desktop).page())
        page.sign_in("hana")
        page.click_when_there("#rooms [data-channel-code=r2]")
        page.wait_for("!document.querySelector('#remote-control').hidden")
        page.click("#remote-control")
        self.assert_shows_pc(desktop)

    def assert_shows_pc(self, desktop):
        """The picture has a white window above a dark bar."""
        def brightness():
            left, top, width, height = desktop.place_of(desktop.wait_for_window("QZ Remote"))
            return [sum(colour) for colour in desktop.colours_at(
                (left + width // 2, top + height // 2), (left + width // 2, top + height - 10))]
        wait_until(lambda: brightness()[0] > 700 and brightness()[1] < 200, "the colleague's desktop is there")

    def test_files_go_both_ways(self):
        desktop = self.open_desktop()
        page = self.keep(self.start_session(desktop=desktop).page(VIEWER_PAGE))
        page.wait_for(IS_SHOWN)
        window = desktop.wait_for_window("QZ Remote")
        photo = random.randbytes(3 << 20)
        self.host.offer_files({"사진": None, "사진/공장.jpg": photo})
        page.wait_for("innerHeight < 650")  # a card has come above it
        desktop.click(window, *ACCEPT)
        received = self.installation.home / "Downloads/사진/공장.jpg"
        wait_until(received.exists, "the folder is among the downloads")
        self.assertEqual(received.read_bytes(), photo)

        files = {"보고서.pdf": photo, "빈 파일.txt": b""}
        for name, content in files.items():
            (self.folder / name).write_bytes(content)
        with desktop.dragged_files(FILE_WINDOW, [self.folder / name for name in files], window):
            pass
        wait_until(lambda: self.host.files.received == files, "the files are on the other side")


class Lines(RemoteControlTest):
    def test_come_back_whenever_they_break(self):
        remote = self.start_session()
        page = self.keep(remote.page(VIEWER_PAGE))
        for _ in range(10):
            page.wait_for(IS_SHOWN)
            wait_until(lambda: "HELLO viewer file" in " ".join(self.organisation.heard), "the line for files is there")
            self.organisation.heard.clear()
            self.organisation.relay.drop()
            page.wait_for(f"!({IS_SHOWN})")

    def test_that_break_end_what_they_carry_and_the_next_files_arrive(self):
        desktop = self.open_desktop()
        page = self.keep(self.start_session(desktop=desktop).page(VIEWER_PAGE))
        page.wait_for(IS_SHOWN)
        window = desktop.wait_for_window("QZ Remote")
        staging, downloads = (self.installation.home / name for name in (".cache/qz_remote/file-staging", "Downloads"))

        def accept(files):
            self.host.offer_files(files)
            page.wait_for("innerHeight < 650")  # a card has come above it
            desktop.click(window, *ACCEPT)

        def close_card():
            desktop.click(window, *ACCEPT)
            return page.run("innerHeight > 650")

        self.organisation.faults = {"relay file": "reads 1000000"}
        accept({"lost.bin": bytes(20 << 20)})
        wait_until(lambda: any(staging.rglob("lost.bin")), "the file is on its way")
        self.organisation.faults = {}
        self.organisation.heard.clear()
        self.organisation.relay.drop()
        wait_until(lambda: not any(staging.iterdir()), "nothing is left of it")
        page.wait_for("innerHeight < 650")
        wait_until(close_card, "the card that says so can be closed")
        for line in "host file", "viewer file again":
            self.wait_for_heard(f"HELLO {line}")
        accept({"next.txt": b"whole"})
        wait_until((downloads / "next.txt").exists, "the next one arrives")
        self.assertEqual([file.name for file in downloads.iterdir()], ["next.txt"])

    def test_are_refused(self):
        for fault, text, goes_on in (
                ({"relay file": "refuse 2"}, "relay HELLO 거부(2)", False),
                ({"relay file": "refuse 3"}, "relay HELLO 거부(3)", True),
                ({"relay file": "refuse 6"}, "relay HELLO 거부(6)", True),
                ({"relay file": "refuse 5"}, "relay HELLO 거부(5)", True)):
            with self.subTest(text):
                self.organisation.faults = fault
                remote = self.start_session()
                self.wait_for_log(text)
                if goes_on:
                    self.keep(remote.page(VIEWER_PAGE)).wait_for(IS_SHOWN)
                else:
                    self.wait_for_log("viewer session ended: peerEnded")


class Beginnings(RemoteControlTest):
    def test_that_fail(self):
        for fault, text in (
                ({"remote control": "relay without TLS"}, "relay tcp descriptor 가 TLS 가 아님"),
                ({"remote control": "old version"}, "새 버전이 나왔어요."),
                ({"rest": {"/api/remote/": 401}}, "세션 인증 실패")):
            with self.subTest(text):
                self.organisation.faults = fault
                self.start_session()
                self.wait_for_log(text)
