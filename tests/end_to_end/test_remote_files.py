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

    def connect(self):
        """The desktop that is shown, and that of whoever sees it."""
        shown, viewing = self.open_desktop(), self.open_desktop()
        self.start_remote("qzremote://guest", desktop=shown)
        viewer = self.open_viewer(self.learn_number(), viewing)
        widgets.press(shown, "연결 허용")
        viewer.page.wait_for(IS_SHOWN)
        widgets.wait_for(viewing, "파일을 끌어놓아도")
        time.sleep(1.5)  # what is copied before the program has looked is none of the session's
        return shown, viewing

    def drop(self, viewing, *files):
        program = Path(os.environ["MORVANE_BUILD"], "bin/file_window")
        with viewing.dragged_files(program, files, viewing.wait_for_window(WINDOW)):
            pass

    def test_go_both_ways_at_once(self):
        shown, viewing = self.connect()
        photos = {unicodedata.normalize("NFD", "여름/바다.jpg"): random.randbytes(10 << 20), "빈 파일": b""}
        photos |= {f"많이/{number}": b"x" for number in range(MOST_ENTRIES - 5)}  # and three folders
        photos = self.make_folder("사진", photos)
        reports = self.make_folder("보고서", {"2026/5월/시험.pdf": random.randbytes(30 << 20), "2026/빈 파일": b""})

        self.desktop = shown
        self.copy(reports)
        widgets.press(shown, "보내기")
        self.drop(viewing, photos)
        for desktop in viewing, shown:
            widgets.press(desktop, "수락")

        received = self.installation.home / "Downloads/사진"
        wait_until(received.exists, "the viewer's are here", 60)
        self.assertEqual(read_tree(received), read_tree(photos))

        def paste():
            url = viewing.run("xclip", "-selection", "clipboard", "-t", "text/uri-list", "-o")
            return Path(unquote(urlparse(url).path)) if url.startswith("file:") else None
        self.assertEqual(read_tree(wait_until(paste, "ours can be pasted there", 60)), read_tree(reports))

    def test_all_arrive_or_their_sender_is_told(self):
        shown, viewing = self.connect()
        downloads = self.installation.home / "Downloads"
        copied, *dropped = names = "복사.txt", "하나.txt", "둘.txt", "셋.txt"
        folder = self.make_folder("보낼 것", {name: b"x" for name in names})
        self.desktop = viewing
        self.copy(folder / copied)
        widgets.wait_for(shown, copied)

        def accept(name):
            widgets.wait_for(shown, name)
            widgets.press(shown, "수락")
        for name in dropped[:2]:
            self.drop(viewing, folder / name)
        for name in dropped[:2]:
            accept(name)
            wait_until((downloads / name).exists, f"{name} is there")
        widgets.wait_for(viewing, "전송 완료")

        downloads.rename(self.folder / "elsewhere")
        downloads.touch()  # nothing can be saved there
        self.drop(viewing, folder / dropped[2])
        accept(dropped[2])
        widgets.wait_for(viewing, "저장하지 못했어요")
