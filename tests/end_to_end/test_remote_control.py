import os
import random
import subprocess
import time
from pathlib import Path

import processes
import widgets
from live_viewer import IS_SHOWN, VIEWER_PAGE
from processes import processes_with, wait_until
from remote_fixture import WINDOW, RemoteControlTest, shows_pc

PROGRAMS = Path(os.environ["MORVANE_BUILD"], "bin")


class ShownPc(RemoteControlTest):
    def test_a_click_in_a_chat_opens_it(self):
        desktop = self.open_desktop()
        page = self.keep(self.start_messenger(desktop=desktop).page())
        page.sign_in("hana")
        page.click_when_there("#rooms [data-channel-code=r2]")
        page.wait_for("document.querySelector('#remote-control').offsetParent != null")
        self.addCleanup(self.installation.stop)
        page.click("#remote-control")
        wait_until(lambda: shows_pc(desktop), "the colleague's desktop is there")

        desktop.run("xdotool", "windowactivate", "--sync", desktop.wait_for_window(WINDOW), "key", "alt+F4")
        wait_until(lambda: not processes_with(self.installation.remote_program), "the program ends at once", 1)

    def test_opens_by_a_link_of_the_web_only_when_its_user_agrees(self):
        desktop = self.open_desktop()
        remote = self.start_session(desktop=desktop, by_browser=True)
        desktop.run("xdotool", "windowactivate", "--sync", desktop.wait_for_window("QZ Remote"), "key", "Return")
        self.assertEqual(remote.process.wait(processes.be_patient(20)), 0)
        remote = self.start_session(desktop=desktop, by_browser=True)
        desktop.wait_for_window("QZ Remote")
        self.assertEqual(remote.stop(), 0)
        self.assertNotIn("HELLO viewer ctrl", self.organisation.heard)
        self.start_session(desktop=desktop, by_browser=True)
        widgets.press(desktop, "예")
        wait_until(lambda: shows_pc(desktop), "the colleague's desktop is there")

    def test_knows_whether_somebody_is_there(self):
        """Else keys stay down on the other PC when he goes to another window."""
        desktop = self.open_desktop()
        page = self.keep(self.start_session(desktop=desktop).page(VIEWER_PAGE))
        page.wait_for("document.hasFocus()")
        desktop.run("xdotool", "windowminimize", desktop.wait_for_window(WINDOW))
        page.wait_for("!document.hasFocus()")


class Files(RemoteControlTest):
    def setUp(self):
        super().setUp()
        self.downloads = self.installation.home / "Downloads"
        self.staging = self.folder / "staging"
        self.installation.variables["QZ_REMOTE_FILE_STAGING"] = str(self.staging)
        self.desktop = self.open_desktop()
        self.remote = self.start_session(desktop=self.desktop)
        self.window = self.desktop.wait_for_window(WINDOW)  # which stays the same when the PC comes into it
        self.page = self.keep(self.remote.page(VIEWER_PAGE))
        self.page.wait_for(IS_SHOWN)

    def make_files(self, files):
        for name, content in files.items():
            (self.folder / name).write_bytes(content)
        return [self.folder / name for name in files]

    def take_offer(self, files, **how):
        self.host.offer_files(files, **how)
        widgets.press(self.desktop, "수락")

    def test_go_both_ways(self):
        photo = random.randbytes(3 << 20)
        self.take_offer({"사진": None, "사진/공장.jpg": photo})
        received = self.downloads / "사진/공장.jpg"
        wait_until(received.exists, "the folder is among the downloads")
        self.assertEqual(received.read_bytes(), photo)

        files = {"보고서.pdf": photo, "빈 파일.txt": b""}
        with self.desktop.dragged_files(PROGRAMS / "file_window", self.make_files(files), self.window):
            pass
        wait_until(lambda: self.host.files.received == files, "the files are on the other side")
        widgets.wait_for(self.desktop, "전송 완료")

    def test_go_from_clipboard_to_clipboard(self):
        files = {"표.csv": b"1,2", "그림.png": random.randbytes(1 << 20)}
        environment = self.installation.environment(self.desktop.environment)
        copying = processes.start([PROGRAMS / "file_clipboard", "copy", *self.make_files(files)], env=environment)
        self.addCleanup(processes.stop, copying)
        wait_until(lambda: self.host.files.received == files, "the files are on the other side")
        time.sleep(2.5)  # it looks once a second, and nothing tells that it offers them no more
        self.assertEqual(self.host.files.ended, ["received"])

        self.take_offer({"메모.txt": b"14:00"}, mode="clipboard")
        def paste():
            pasted = subprocess.check_output([PROGRAMS / "file_clipboard", "paste"], env=environment, text=True)
            return [Path(name).read_bytes() for name in pasted.splitlines() if name.endswith("메모.txt")]
        self.assertEqual(wait_until(paste, "another program can paste it"), [b"14:00"])

    def test_leave_nothing_when_they_are_bad(self):
        for count, (fault, files, how) in enumerate((
                ("climbs out", {"../밖.txt": b"x"}, {}),
                ("changed", {"a.txt": b"x" * 999}, {"damage": lambda container: container[:-1] + b"y"}),
                ("longer", {"a.txt": b"x" * 999}, {"damage": lambda container: container + bytes(1 << 20)})), 1):
            with self.subTest(fault):
                self.take_offer(files, **how)
                wait_until(lambda: len(self.host.files.ended) == count, "it is over")
        time.sleep(0.3)
        self.assert_nothing_is_left()

    def assert_nothing_is_left(self):
        wait_until(lambda: not any(self.staging.glob("*")), "nothing waits any more")
        self.assertEqual(list(self.downloads.glob("*")), [])

    def test_end_when_their_line_breaks(self):
        self.organisation.faults = {"relay file": "reads 1000000"}
        self.take_offer({"영상.mp4": bytes(4 << 20)})
        wait_until(lambda: any(file.stat().st_size for file in self.staging.rglob("*.mp4")), "a part of it is there")
        self.organisation.relay.drop()
        wait_until(lambda: self.host.files.ended == ["lost"], "the other side knows")
        self.assert_nothing_is_left()

        self.organisation.faults = {}
        wait_until(lambda: "file" in self.host.lines, "the line is back")
        self.take_offer({"메모.txt": b"14:00"})
        wait_until((self.downloads / "메모.txt").exists, "the next one arrives")


class OwnDevices(RemoteControlTest):
    def test_a_link_of_the_messenger_reaches_the_program_that_stands_by(self):
        desktop = self.open_desktop()
        self.start_remote(desktop=desktop)
        window = desktop.wait_for_window(WINDOW)
        page = self.keep(self.start_messenger(desktop=desktop).page())
        page.wait_for_view("sign-in")
        page.run("location.href = 'qzremote://own?code=ABCD1234'")
        wait_until(lambda: desktop.active_window() == window, "it comes to the front")
