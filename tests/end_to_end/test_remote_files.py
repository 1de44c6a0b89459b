"""Files between two PCs, each with the real program."""

import os
import random
import time
import unicodedata
from pathlib import Path
from urllib.parse import unquote, urlparse

import widgets
from live_viewer import IS_SHOWN
from processes import wait_until
from remote_fixture import WINDOW, RemoteControlTest

MOST_ENTRIES = 8192


def read_tree(folder):
    """All that is in it: files with their content, folders without."""
    return {unicodedata.normalize("NFC", str(path.relative_to(folder))): path.read_bytes() if path.is_file() else None
            for path in folder.rglob("*")}


class Files(RemoteControlTest):
    def make_folder(self, name, files):
        folder = self.folder / name
        for path, content in files.items():
            (folder / path).parent.mkdir(parents=True, exist_ok=True)
            (folder / path).write_bytes(content)
        return folder

    def test_go_both_ways_at_once(self):
        shown, viewing = self.open_desktop(), self.open_desktop()
        self.start_remote("qzremote://guest", desktop=shown)
        viewer = self.open_viewer(self.learn_number(), viewing)
        widgets.press(shown, "연결 허용")
        viewer.page.wait_for(IS_SHOWN)
        widgets.wait_for(viewing, "파일을 끌어놓아도")

        photos = {unicodedata.normalize("NFD", "여름/바다.jpg"): random.randbytes(10 << 20), "빈 파일": b""}
        photos |= {f"많이/{number}": b"x" for number in range(MOST_ENTRIES - 5)}  # and three folders
        photos = self.make_folder("사진", photos)
        reports = self.make_folder("보고서", {"2026/5월/시험.pdf": random.randbytes(30 << 20), "2026/빈 파일": b""})

        time.sleep(1.5)  # what is copied before the program has looked is none of the session's
        self.desktop = shown
        self.copy(reports)
        widgets.press(shown, "보내기")
        program = Path(os.environ["MORVANE_BUILD"], "bin/file_window")
        with viewing.dragged_files(program, [photos], viewing.wait_for_window(WINDOW)):
            pass
        for desktop in viewing, shown:
            widgets.press(desktop, "수락")

        received = self.installation.home / "Downloads/사진"
        wait_until(received.exists, "the viewer's are here", 60)
        self.assertEqual(read_tree(received), read_tree(photos))

        def paste():
            url = viewing.run("xclip", "-selection", "clipboard", "-t", "text/uri-list", "-o")
            return Path(unquote(urlparse(url).path)) if url.startswith("file:") else None
        self.assertEqual(read_tree(wait_until(paste, "ours can be pasted there", 60)), read_tree(reports))
