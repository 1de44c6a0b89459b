"""One's own PC that waits for weeks, while updates exchange its program."""

import os
import shutil
import signal

from installing import lose_library
from own_pc import WAITING_ROOM, OwnPcTest
from processes import be_patient, command_line_of, processes_with, wait_until
from remote_fixture import WINDOW


class Replaced(OwnPcTest):
    def test_gives_way_to_the_newer_version_that_the_backend_wants(self):
        self.leave_code()
        self.start_remote(desktop=self.desktop, fault={"own devices": {"hold": 1}})
        self.wait_for_pc()
        self.desktop.run("xdotool", "key", "alt+F4")
        wait_until(lambda: not self.desktop.visible_window(WINDOW), "it is in the tray")

        self.addCleanup(self.installation.stop)
        for refuse in (self.refuse_to_wait, self.refuse_session):
            with self.subTest(refuse.__name__):
                former, = processes_with(self.installation.remote_program)
                self.exchange_versions()
                refuse()
                wait_until(lambda: not command_line_of(former), "the former version has ended")
                self.organisation.faults = {"own devices": {"hold": 1}}
                self.forget_pc()
                self.wait_for_pc(40)
                self.assertEqual(len(processes_with(self.installation.remote_program)), 1)
                self.assertFalse(self.desktop.visible_window(WINDOW))

        with self.subTest("one that can't start here"):
            waiting, = processes_with(self.installation.remote_program)
            self.addCleanup(os.kill, waiting, signal.SIGTERM)
            self.exchange_versions()
            lose_library(self.installation.remote_program)
            self.organisation.heard.clear()
            self.refuse_to_wait()
            wait_until(lambda: sum(WAITING_ROOM in request for request in self.organisation.heard) > 2, "it is refused")
            self.organisation.faults = {}
            self.forget_pc()
            self.wait_for_pc(40)
            self.assertTrue(command_line_of(waiting))

    def refuse_to_wait(self):
        self.organisation.faults = {"rest": {WAITING_ROOM: 426}}

    def refuse_session(self):
        self.organisation.faults = {"remote control": "old version"}
        self.backend.connect(self.wait_for_pc())

    def test_waits_again_in_the_tray_when_its_user_installs_anew(self):
        self.installation.accept_updates()
        remote = self.start_signed_in()
        self.desktop.run("xdotool", "key", "alt+F4")
        wait_until(lambda: not self.desktop.visible_window(WINDOW), "it is in the tray")

        self.addCleanup(self.installation.stop)
        setup = self.installation.start_next_setup(desktop=self.desktop.environment)
        self.answer("MorvaneTalk 설치")
        self.desktop.wait_for_window("MorvaneTalk 설치 오류")
        self.assertEqual(remote.stop(), 0)
        self.forget_pc()
        self.answer("MorvaneTalk 설치 오류")
        self.assertEqual(setup.process.wait(be_patient(60)), 0)
        self.wait_for_pc(40)
        self.assertFalse(self.desktop.visible_window(WINDOW))

    def answer(self, question):
        """With its first button."""
        self.desktop.run("xdotool", "windowactivate", "--sync", self.desktop.wait_for_window(question), "key", "Return")

    def exchange_versions(self):
        """As the updater does."""
        current = self.installation.program.parent
        former = current.with_name("next")
        shutil.rmtree(former, ignore_errors=True)
        os.rename(current, former)
        shutil.copytree(former, current)
