import widgets
from logind import Logind
from processes import wait_until
from remote_fixture import RemoteControlTest
from remote_viewer import RemoteViewer
from trial.remote_control import HOST, VIEWER

SWITCH = "공유 중 화면 잠금·절전 막기"


class ShownPc(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.logind = self.keep(Logind())
        self.installation.variables |= self.logind.environment
        self.desktop = self.open_desktop()

    def show(self, *presses):
        """To somebody, once its user has pressed these and agreed."""
        secrets = self.organisation.remote_control.found("u1", "u2")
        self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=self.desktop)
        for text in (*presses, "공유 시작"):
            widgets.press(self.desktop, text)
        viewer = RemoteViewer(self.organisation, secrets[VIEWER])
        self.addCleanup(viewer.close)
        wait_until(lambda: viewer.pictures, "the picture is there")
        return viewer

    def test_stays_awake_as_long_as_it_is_shown(self):
        viewer = self.show(SWITCH)
        self.assertEqual(self.logind.get_blocks(), "qz_remote idle:sleep")
        viewer.end()
        wait_until(lambda: not self.logind.get_blocks(), "it may sleep again", 10)
        widgets.wait_for(self.desktop, "상대방이 원격지원을 종료했습니다.")  # the card still says why

    def test_may_sleep_when_nobody_has_asked_for_more(self):
        self.show()
        self.assertEqual(self.logind.get_blocks(), "")
