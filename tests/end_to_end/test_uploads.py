import json
import os
import random
import time

import processes
from fixture import EndToEndTest

PASTE = """(content) => {
    const data = new DataTransfer();
    data.items.add(new File([Uint8Array.from(atob(content), (letter) => letter.charCodeAt())], '메모.txt'));
    document.querySelector('#chat-text').dispatchEvent(new ClipboardEvent('paste', { clipboardData: data }));
}"""

EVENTS = """window.events = []; addEventListener('message', ({ data }) => {
    if (data.event?.startsWith('fileUpload')) events.push(data);
})"""


class SentFiles(EndToEndTest):
    """People put files into a room of the trial page."""

    def setUp(self):
        super().setUp()
        self.room = self.organisation.rooms.by_code["r1"]
        self.desktop = self.open_desktop()
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.page = self.keep(self.messenger.page())
        self.page.sign_in("hana")
        self.page.wait_for_view("main")
        self.page.click_when_there("#rooms [data-channel-code=r1]")
        self.page.wait_for("document.querySelector('#chats .chat') != null")

    def make_file(self, name, size=1 << 20):
        path = self.folder / name
        path.write_bytes(random.randbytes(size))
        return path

    def wait_for_files(self, count=1):
        """The chats with the last ones that came into the room."""
        def find():
            chats = [chat for chat in self.room.chats if "fileId" in chat.get("additional", {})]
            return len(chats) == count and chats
        chats = processes.wait_until(find, f"{count} files are in the room")
        self.page.wait_for("document.querySelectorAll('#uploads li').length == 0")
        return chats

    def content_of(self, chat):
        return self.organisation.files.path_of(chat["additional"]["fileId"]).read_bytes()

    def test_files_from_another_window_go_out_from_their_place_on_the_disk(self):
        files = [self.make_file("보고서.pdf"), self.make_file("그림 (1).png", 70_000)]
        program = os.path.join(os.environ["MORVANE_BUILD"], "bin/file_window")
        other = processes.start([program, *files], env=os.environ | self.desktop.environment)
        self.addCleanup(processes.stop, other)
        window = self.desktop.wait_for_window("Files")
        self.desktop.run("xdotool", "windowmove", "--sync", window, "20", "900")
        x, y, width, height = self.desktop.place_of(self.desktop.wait_for_window("MorvaneTalk"))
        self.desktop.run("xdotool", "mousemove", "--window", window, "100", "100", "mousedown", "1",
                         "mousemove_relative", "20", "0", "sleep", "0.2",
                         "mousemove", str(x + width * 3 // 4), str(y + height // 2))
        # Where the mouse goes, each movement is answered with what the page said to the one before.
        for _ in range(10):
            self.desktop.run("xdotool", "mousemove_relative", "2", "2", "sleep", "0.1")
        self.assertTrue(self.page.run("document.querySelector('#room').matches('.takes-files')"))
        self.desktop.run("xdotool", "mouseup", "1")

        chats = self.wait_for_files(2)
        self.assertEqual({chat["additional"]["fileName"]: self.content_of(chat) for chat in chats},
                         {file.name: file.read_bytes() for file in files})
        places = {self.page.answer("checkFileExists", channelCode="r1", chatCode=chat["chatCode"])["path"]
                  for chat in chats}
        self.assertEqual(places, set(map(str, files)))


if __name__ == "__main__":
    import unittest
    unittest.main()
