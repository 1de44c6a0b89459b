import os
import random

from processes import processes_with, wait_until
from remote_fixture import IS_SHOWN, VIEWER_PAGE, RemoteControlTest

FILE_WINDOW = os.path.join(os.environ["MORVANE_BUILD"], "bin/file_window")
WINDOW = "QZ Remote"
ACCEPT, CARD_HEIGHT = (-38, 65), 44  # where the button of the first card is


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

        desktop.run("xdotool", "windowactivate", "--sync", desktop.wait_for_window(WINDOW), "key", "alt+F4")
        wait_until(lambda: not processes_with(self.installation.remote_program), "the program ends at once", 1)

    def assert_shows_pc(self, desktop):
        """The picture has a white window above a dark bar."""
        def brightness():
            left, top, width, height = desktop.place_of(desktop.wait_for_window(WINDOW))
            return [sum(colour) for colour in desktop.colours_at(
                (left + width // 2, top + height // 2), (left + width // 2, top + height - 10))]
        wait_until(lambda: brightness()[0] > 700 and brightness()[1] < 200, "the colleague's desktop is there")

    def test_files_go_both_ways(self):
        desktop = self.open_desktop()
        remote = self.start_session(desktop=desktop)
        window = desktop.wait_for_window(WINDOW)  # which stays the same when the PC comes into it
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
        window = desktop.wait_for_window(WINDOW)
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


class OwnDevices(RemoteControlTest):
    def test_a_link_of_the_messenger_reaches_the_program_that_stands_by(self):
        desktop = self.open_desktop()
        self.start_remote(desktop=desktop)
        window = desktop.wait_for_window(WINDOW)
        page = self.keep(self.start_messenger(desktop=desktop).page())
        page.wait_for_view("sign-in")
        page.run("location.href = 'qzremote://own?code=ABCD1234'")
        wait_until(lambda: desktop.active_window() == window, "it comes to the front")
