"""One's own PC opens to its owner as often as he likes."""

from live_viewer import IS_SHOWN, LiveViewer
from own_pc import OwnPcTest


class Sessions(OwnPcTest):
    def test_goes_on_after_each_session(self):
        self.start_signed_in()
        for _ in range(8):
            self.look(LiveViewer.leave, "상대방이 원격지원을 종료했습니다.")
        self.organisation.faults = {"own devices": {"nonce": "used"}}
        self.backend.connect(self.wait_for_pc())
        self.wait_for_text("세션 인증 실패")
        self.organisation.faults = {}
        self.look(LiveViewer.vanish, "화면을 더 보낼 수 없어서 연결을 끝냈어요.")
        self.look(LiveViewer.close, "원격지원을 종료했습니다.")
        self.wait_for_pc()

    def look(self, leave, reason):
        """Until the viewer leaves in this way, for which the PC then gives this reason."""
        with LiveViewer(self.folder, self.organisation, self.backend.connect(self.wait_for_pc())) as viewer:
            viewer.page.wait_for(IS_SHOWN)
            leave(viewer)
            self.wait_for_text(reason, 60)
