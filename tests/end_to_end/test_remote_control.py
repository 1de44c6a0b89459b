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
ACCEPT, CARD_HEIGHT = (-38, 65), 44  # where the button of the first card is
SPY = b"<script>onmessage = ({ data }) => navigator.sendBeacon('/told', JSON.stringify(data))</script>"
VIEWER_PAGE = "/static/qz/remote-viewer.html"


class RemoteControlTest(EndToEndTest):
    organisation_options = {"people": 20, "rooms": 4, "chats": 2}

    def setUp(self):
        super().setUp()
        self.log = self.folder / "remote.log"

    def start_remote(self, *arguments, desktop=None, fault=None):
        """It must end in order, like the messenger."""
        self.organisation.faults = fault or {}
        with self.log.open("w") as log:
            remote = self.installation.start_remote(*arguments, desktop=desktop and desktop.environment, stderr=log)
        self.addCleanup(self.assert_ends_well, remote)
        return remote

    def make_link(self):
        """To a session in which nobody has shown up yet."""
        self.secrets = self.organisation.remote_control.found("u1", "u2")
        return f"qzremote://view?nonce={self.secrets[VIEWER]}"

    def start_session(self, **how):
        """In which the program shows a colleague's PC."""
        link = self.make_link()
        self.host = RemoteHost(self.organisation, self.secrets[HOST])
        return self.start_remote(link, **how)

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
        self.addCleanup(self.installation.stop)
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
        remote = self.start_session(desktop=desktop)
        window = desktop.wait_for_window("QZ Remote")  # which stays the same when the PC comes into it
        page = self.keep(remote.page(VIEWER_PAGE))
        page.wait_for(IS_SHOWN)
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


    def test_a_transfer_ends_when_its_line_breaks(self):
        staging = self.folder / "staging"
        self.installation.variables["QZ_REMOTE_FILE_STAGING"] = str(staging)
        desktop = self.open_desktop()
        page = self.keep(self.start_session(desktop=desktop).page(VIEWER_PAGE))
        page.wait_for(IS_SHOWN)
        window = desktop.wait_for_window("QZ Remote")
        self.organisation.faults = {"relay file": "reads 1000000"}
        self.host.offer_files({"영상.mp4": bytes(4 << 20)})
        page.wait_for("innerHeight < 650")
        desktop.click(window, *ACCEPT)
        wait_until(lambda: any(file.stat().st_size for file in staging.rglob("*.mp4")), "a part of it is there")
        self.organisation.relay.drop()
        wait_until(lambda: self.host.files.ended == ["lost"], "the other side knows")
        wait_until(lambda: not any(staging.rglob("*.mp4")), "nothing is left of it")

        self.organisation.faults = {}
        wait_until(lambda: "file" in self.host.lines, "the line is back")
        self.host.offer_files({"메모.txt": b"14:00"})
        page.wait_for("innerHeight < 600")  # the card of the one before says what has become of it
        desktop.click(window, ACCEPT[0], ACCEPT[1] + CARD_HEIGHT)
        wait_until((self.installation.home / "Downloads/메모.txt").exists, "the next one arrives")


class Lines(RemoteControlTest):
    def test_come_back_whenever_they_break(self):
        page = self.keep(self.start_session().page(VIEWER_PAGE))
        for _ in range(10):
            page.wait_for(IS_SHOWN)
            wait_until(lambda: "HELLO viewer file" in " ".join(self.organisation.heard), "the line for files is there")
            self.organisation.heard.clear()
            self.organisation.relay.drop()
            page.wait_for(f"!({IS_SHOWN})")

    def test_end_the_session_only_when_it_is_over(self):
        for fault, text, is_over in (
                ("refuse 2", "relay HELLO 거부(2)", True),
                ("refuse 3", "relay HELLO 거부(3) (복구 포기)", False),
                ("refuse 5", "relay HELLO 거부(5)", False),
                ("refuse 6", "relay HELLO 거부(6) (복구 포기)", False)):
            with self.subTest(fault):
                remote = self.start_session(fault={"relay file": fault})
                self.wait_for_log(text)
                if is_over:
                    wait_until(lambda: not remote.has_page(VIEWER_PAGE), "the PC isn't shown any more")
                else:
                    self.keep(remote.page(VIEWER_PAGE)).wait_for(IS_SHOWN)

    def test_wait_for_the_right_certificate(self):
        for fault in "other host", "expired":
            with self.subTest(fault):
                remote = self.start_session(fault={"relay": fault})
                self.wait_for_log("TLS 핸드셰이크 실패")
                self.organisation.faults = {}
                self.wait_for_heard("HELLO viewer file")
                self.keep(remote.page(VIEWER_PAGE)).wait_for(IS_SHOWN)
                self.organisation.heard.clear()


class Beginnings(RemoteControlTest):
    def test_fail_with_a_word_why(self):
        for fault, text in (
                ({"remote control": "relay without TLS"}, "relay tcp descriptor 가 TLS 가 아님"),
                ({"remote control": "old version"}, "새 버전이 나왔어요."),
                ({"rest": {"/api/remote/": "page 200"}}, "BE 응답 파싱 실패")):
            with self.subTest(text):
                self.assert_fails(self.start_remote(self.make_link(), fault=fault), text)

        link = self.make_link()
        self.keep(self.start_remote(link).page(VIEWER_PAGE)).wait_for("document.querySelector('#peer').textContent")
        self.assert_fails(self.start_remote(link), "세션 인증 실패")

    def assert_fails(self, remote, text):
        self.wait_for_log(text)
        wait_until(lambda: not remote.has_page(VIEWER_PAGE), "there is nothing to see")

    def test_fail_without_a_page(self):
        asked = []
        def refuse(_):
            asked.append(True)
            return Answer(404)
        self.organisation.web.serve(VIEWER_PAGE, refuse)
        remote = self.start_remote(self.make_link())
        wait_until(lambda: asked and not remote.has_page(VIEWER_PAGE), "there is nothing to see")
        self.assertNotIn("POST /api/remote/exchange", self.organisation.heard)

    def test_tell_no_foreign_page_of_the_session(self):
        """The viewer page is left while the backend is being asked."""
        told = []
        foreign = WebServer(self.organisation.authority)
        self.addCleanup(foreign.close)
        foreign.serve("/", lambda _: Answer(200, SPY, "text/html"))
        foreign.serve("/told", lambda request: told.append(request.body) or Answer(204))
        for patience in (0, 0.3):
            remote = self.start_remote(self.make_link(), fault={"rest": {"/api/remote/": "after push"}})
            self.wait_for_heard("held back POST /api/remote/exchange")
            self.keep(remote.page(VIEWER_PAGE)).run(f"location.href = '{foreign.address}'")
            time.sleep(patience)
            self.organisation.kel.push([], 0, {})
            self.organisation.heard.clear()
        time.sleep(0.5)  # nothing tells that nothing will come
        self.assertEqual(told, [])


class Ends(RemoteControlTest):
    def test_come_within_a_second_whoever_is_silent(self):
        for moment, fault, heard in (
                ("page", {"pages": "silent"}, None),
                ("backend", {"rest": {"/api/remote/": "silence"}}, "POST /api/remote/exchange"),
                ("relay", {"relay": "silent"}, "POST /api/remote/exchange"),
                ("channel", {"relay file": "mute"}, "HELLO viewer media")):
            with self.subTest(moment):
                remote = self.start_remote(self.make_link(), fault=fault)
                if heard:
                    self.wait_for_heard(heard)
                time.sleep(0.3)
                begin = time.monotonic()
                self.assertEqual(remote.stop(), 0)
                self.assertLess(time.monotonic() - begin, 1)
                self.organisation.heard.clear()


class OwnDevices(RemoteControlTest):
    def test_a_link_of_the_messenger_reaches_the_program_that_stands_by(self):
        desktop = self.open_desktop()
        self.start_remote(desktop=desktop)
        window = desktop.wait_for_window("QZ Remote")
        page = self.keep(self.start_messenger(desktop=desktop).page())
        page.wait_for_view("sign-in")
        page.run("location.href = 'qzremote://own?code=ABCD1234'")
        wait_until(lambda: desktop.active_window() == window, "it comes to the front")
