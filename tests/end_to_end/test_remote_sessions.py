import os
import time

from live_viewer import IS_SHOWN, VIEWER_PAGE
from processes import wait_until
from remote_fixture import RemoteControlTest
from trial.web import Answer, WebServer

# It says that it is ready, like the viewer page. Whoever doesn't is told only after seconds.
SPY = b"""<script>
    __qzRemoteLaunchReady = true
    onmessage = ({ data }) => navigator.sendBeacon('/told', JSON.stringify(data))
</script>"""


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


class Lines(RemoteControlTest):
    def test_come_back_whenever_they_break(self):
        page = self.keep(self.start_session().page(VIEWER_PAGE))
        for channel in "ctrl", "media", "file":
            self.wait_for_heard(f"HELLO viewer {channel}")
        for _ in range(10):
            self.organisation.heard.clear()
            self.organisation.relay.drop()
            for channel in "ctrl", "media", "file":
                self.wait_for_heard(f"HELLO viewer {channel} again")
        page.wait_for(IS_SHOWN)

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


class Ends(RemoteControlTest):
    def test_come_within_a_second_whoever_is_silent(self):
        self.installation.variables |= {
            "LD_PRELOAD": f"{os.environ['MORVANE_BUILD']}/lib/libslow_look_up.so", "ASAN_OPTIONS": "verify_asan_link_order=0"}
        for moment, fault, heard in (
                ("page", {"pages": "silent"}, None),
                ("backend", {"rest": {"/api/remote/": "silence"}}, "POST /api/remote/exchange"),
                ("name server", {"remote control": "relay at relay.slow"}, "HELLO viewer ctrl"),
                ("relay", {"relay": "silent"}, "POST /api/remote/exchange"),
                ("channel", {"relay file": "mute"}, "HELLO viewer media")):
            with self.subTest(moment):
                remote = self.start_remote(self.make_link(), fault=fault)
                wait_until(lambda: remote.has_page(""), "the page is under way")
                if heard:
                    self.wait_for_heard(heard)
                time.sleep(0.1)
                begin = time.monotonic()
                self.assertEqual(remote.stop(), 0)
                self.assertLess(time.monotonic() - begin, 2)  # one of them for a busy machine
                self.organisation.heard.clear()
