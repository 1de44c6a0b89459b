"""What whoever shares his PC reads and is asked, from the number that he reads out to the end."""

import time

import widgets
from live_viewer import IS_SHOWN
from processes import wait_until
from remote_fixture import RemoteControlTest

HALF_A_MINUTE = 30  # in which live video that nobody takes would have ended the session


class SharingCard(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop()

    def test_is_right_at_every_moment(self):
        self.follow(live_video=None)

    def test_is_right_at_every_moment_of_live_video(self):
        self.follow(live_video="peer")

    def test_offers_a_number_only_where_somebody_can_come(self):
        """A firewall may keep this PC from the relay."""
        self.start_remote("qzremote://guest", desktop=self.desktop, fault={"relay": "expired"})
        self.expect("아직 서버에 연결하지 못했어요.")
        self.organisation.faults = {}
        self.expect("상담원에게 이 번호를 불러 주세요.")

    def follow(self, live_video):
        backend = self.organisation.remote_control
        backend.live_video = live_video
        self.start_remote("qzremote://guest", desktop=self.desktop)
        number = wait_until(lambda: backend.guest_code, "there is a number")
        shown = f"{number[:3]}-{number[3:]}"
        self.expect(shown)
        self.organisation.relay.drop()
        self.wait_for_heard("HELLO host ctrl again")
        self.expect(shown)

        self.let_in(number).close()
        self.expect("상대방이 나갔어요. 다시 들어올 수 있어요.")
        time.sleep(HALF_A_MINUTE)
        self.expect("상대방이 나갔어요. 다시 들어올 수 있어요.")
        self.let_in(number)
        widgets.press(self.desktop, "공유 중단")
        self.expect("원격지원이 종료되었어요")

    def let_in(self, number):
        """Whoever has been told the number sees this PC only after a yes."""
        backend = self.organisation.remote_control
        viewer = self.open_viewer(backend.find_guest(self.organisation.people.by_id["u1"], number))
        self.expect("화면 공유를 허용할까요?")
        self.assertIsNone(viewer.get_picture_size())
        widgets.press(self.desktop, "연결 허용")
        viewer.page.wait_for(IS_SHOWN)
        self.expect("화면 공유 중")
        return viewer

    def expect(self, text):
        widgets.wait_for(self.desktop, text)
