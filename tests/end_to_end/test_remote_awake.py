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

    def test_stays_awake_as_long_as_it_is_shown(self):
        self.show(SWITCH)
        self.assertEqual(self.logind.get_blocks(), "qz_remote idle:sleep")
        widgets.press(self.desktop, "세션 중단")
        wait_until(lambda: not self.logind.get_blocks(), "it may sleep again")

    def test_may_sleep_when_nobody_has_asked_for_more(self):
        self.show()
        self.assertEqual(self.logind.get_blocks(), "")
