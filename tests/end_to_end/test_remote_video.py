"""This PC's picture as live video: by way of the organisation's server, or straight to the other end."""

import os
import signal

import widgets
from processes import be_patient, command_line_of, processes_of, wait_until
from remote_fixture import RemoteControlTest
from trial.remote_control import HOST, VIEWER

COLOURS = (255, 0, 0), (0, 255, 0), (0, 0, 255)


class LiveVideo(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop(monitors=2)

    def let_in(self, secret):
        viewer = self.open_viewer(secret)
        widgets.press(self.desktop, "연결 허용")
        wait_until(viewer.get_picture_size, "the picture is there")
        return viewer

    def test_shows_a_pc_as_it_is_and_lets_it_be_used(self):
        for way in ("server", "peer"):
            with self.subTest(way):
                self.organisation.remote_control.live_video = way
                secrets = self.organisation.remote_control.found("u1")
                remote = self.start_remote(f"qzremote://guest?code={secrets['code']}", desktop=self.desktop)
                viewer = self.let_in(secrets[VIEWER])
                for colour in COLOURS:
                    self.desktop.run("xsetroot", "-solid", "#%02x%02x%02x" % colour)
                    wait_until(lambda: self.is_like(colour, *viewer.colours_at((940, 20))), f"it is {colour}")
                viewer.click(100, 100)
                wait_until(lambda: self.desktop.run("xdotool", "getmouselocation").startswith("x:100 y:100"),
                           "the pointer follows")
                remote.stop()

    def test_takes_a_click_to_the_button_of_a_shared_window(self):
        self.organisation.remote_control.live_video = "peer"
        program = self.start_program("text_field")
        self.desktop.wait_for_window("Field")
        secrets = self.organisation.remote_control.found("u1", "u2")
        self.start_remote(f"qzremote://host?nonce={secrets[HOST]}", desktop=self.desktop)
        viewer = self.open_viewer(secrets[VIEWER])
        widgets.press(self.desktop, "Field")
        widgets.press(self.desktop, "공유 시작")
        width, height = wait_until(viewer.get_picture_size, "the window is there")
        viewer.click(width - 30, height - 20)
        self.assertEqual(program.wait(be_patient(20)), 0)

    def test_is_back_in_the_session_after_a_crash_of_its_page(self):
        self.organisation.remote_control.live_video = "server"
        remote = self.start_remote("qzremote://guest", desktop=self.desktop)
        self.let_in(self.learn_number())
        for process in processes_of(remote.process.pid):
            if b"--type=renderer" in command_line_of(process):
                os.kill(process, signal.SIGKILL)
        widgets.wait_for(self.desktop, "화면을 더 보낼 수 없어서 연결을 끝냈어요.")
        widgets.press(self.desktop, "다시 접수하기")
        self.let_in(self.learn_number())

    @staticmethod
    def is_like(colour, other):
        """But for what video loses. With the wrong matrix, green would be 40 off."""
        return max(abs(one - another) for one, another in zip(colour, other)) < 20
