import base64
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

    def send(self, is_shown):
        """What stands above the field, once it does."""
        self.page.wait_for(is_shown)
        self.page.press("Enter")

    def content_of(self, chat):
        return self.organisation.files.path_of(chat["additional"]["fileId"]).read_bytes()

    def test_files_from_another_window_go_out_from_their_place_on_the_disk(self):
        files = [self.make_file("보고서.pdf"), self.make_file("그림 (1).png", 70_000)]
        program = os.path.join(os.environ["MORVANE_BUILD"], "bin/file_window")
        with self.desktop.dragged_files(program, files, self.desktop.wait_for_window("MorvaneTalk")):
            self.assertTrue(self.page.run("document.querySelector('#room').matches('.takes-files')"))

        chats = self.wait_for_files(2)
        self.assertEqual({chat["additional"]["fileName"]: self.content_of(chat) for chat in chats},
                         {file.name: file.read_bytes() for file in files})
        places = {self.page.answer("checkFileExists", channelCode="r1", chatCode=chat["chatCode"])["path"]
                  for chat in chats}
        self.assertEqual(places, set(map(str, files)))

    def test_what_has_no_place_on_the_disk_arrives_too(self):
        text = random.randbytes(1_300_000)
        self.page.run(f"({PASTE})({json.dumps(base64.b64encode(text).decode())})")
        self.send("document.querySelector('#enclosures').innerText.includes('메모.txt')")
        (pasted,) = self.wait_for_files()
        self.assertEqual(pasted["additional"]["fileName"], "메모.txt")
        self.assertEqual(self.content_of(pasted), text)

        self.organisation.kel.stop()
        self.page.wait_for("document.querySelector('#connection').dataset.state == 'down'")
        self.page.run(f"({PASTE})('')")
        self.send("document.querySelector('#enclosures').innerText.includes('메모.txt')")
        self.page.wait_for("document.querySelector('#uploads .again') != null")
        self.organisation.kel.start()
        self.page.wait_for("document.querySelector('#connection').dataset.state == 'back'")
        self.page.click("#uploads .again")
        self.wait_for_files(2)

        self.page.click("#capture-area")
        processes.wait_until(lambda: len(self.desktop.visible_windows_of("Morvane-Talk")) > 2, "the screen is dimmed")
        time.sleep(0.5)
        self.desktop.sweep(600, 300, 1100, 500)
        self.send("document.querySelector('#enclosures img').naturalWidth == 500")
        captured = self.wait_for_files(3)[-1]["additional"]
        self.assertEqual([captured["imgW"], captured["imgH"]], [500, 200])

    def test_files_are_picked_in_a_dialog(self):
        files = [self.make_file("table.xlsx", 300), self.make_file("empty.txt", 0)]
        window, (x, y) = self.desktop.wait_for_window("MorvaneTalk"), self.page.aim_at("#attach")
        self.desktop.click(window, round(x), round(y), times=2)
        dialog = self.desktop.wait_for_window("파일 선택")
        self.desktop.click(window, 20, -20)  # beside it
        time.sleep(processes.be_patient(0.3))

        def has_keyboard():
            return self.desktop.run("xdotool", "getwindowfocus") == dialog
        processes.wait_until(has_keyboard, "it has the keyboard")
        self.desktop.run("xdotool", "windowminimize", "--sync", window)
        processes.wait_until(lambda: not has_keyboard(), "both are out of the way")
        again = self.start_messenger(desktop=self.desktop)  # which brings back what runs
        self.assertEqual(again.process.wait(processes.be_patient(20)), 0)
        processes.wait_until(has_keyboard, "it has the keyboard again")
        self.desktop.run("xdotool", "type", "--delay", "20", " ".join(f'"{file}"' for file in files))
        self.desktop.run("xdotool", "key", "Return")
        chats = self.wait_for_files(2)
        self.assertEqual({self.content_of(chat) for chat in chats}, {file.read_bytes() for file in files})
        self.assertEqual(self.page.run("document.activeElement.id"), "chat-text")


class Uploads(EndToEndTest):
    """What the page's commands for uploads do when something comes between."""

    def setUp(self):
        super().setUp()
        self.page = self.sign_in_and_catch_up(self.start_messenger())
        self.page.run(EVENTS)
        self.content = random.randbytes(11 << 20)
        self.file = self.folder / "영상.mp4"
        self.file.write_bytes(self.content)

    def set_fault(self, fault, path="/api/"):
        self.organisation.faults = {"rest": {path: fault}}

    def begin(self):
        self.page.run("events.length = 0")
        self.upload(self.file, "f")

    def upload(self, file, code):
        self.page.answer("uploadFileChunked", _callbackId="uploadFileChunked", filePath=str(file), fileCode=code)

    def tell(self, action):
        self.page.run(f"""WindowsBridge.postMessage('{{"action": "{action}", "fileCode": "f"}}')""")

    def wait_for_requests(self, count, path="/api/file/upload/chunk"):
        processes.wait_until(lambda: self.organisation.heard.count(f"POST {path}") >= count, f"{count} × {path}")

    def assert_arrives(self):
        end = self.page.wait_for("events.find((event) => !event.event.endsWith('Progress'))", 60)
        self.assertEqual(end["event"], "fileUploadCompleted", end)
        self.assertEqual(self.organisation.files.path_of(end["result"]["fileId"]).read_bytes(), self.content)

    def test_a_file_in_chunks_arrives_whole_whatever_happens_on_the_way(self):
        self.organisation.web.set_patience(1)
        self.set_fault("cut short", "/api/file/upload/chunk")
        self.begin()
        self.wait_for_requests(1)
        self.organisation.faults = {}
        self.tell("pauseUpload")
        self.wait_for_requests(2)
        time.sleep(1.5)  # the server has closed the connection
        self.organisation.people.expire_access_tokens()
        self.tell("resumeUpload")
        self.assert_arrives()

    def test_files_of_one_name_and_size_arrive_whole_side_by_side(self):
        """The same one for two rooms, and another one, which the server can't tell from it."""
        other = self.folder / "other" / self.file.name
        other.parent.mkdir()
        other.write_bytes(random.randbytes(len(self.content)))
        files = {"room 1": self.file, "room 2": self.file, "other": other}
        for code, file in files.items():
            self.upload(file, code)
        ended = "events.filter((event) => !event.event.endsWith('Progress'))"
        self.page.wait_for(f"{ended}.length == 3", 60)
        for end in self.page.run(ended):
            self.assertEqual(end["event"], "fileUploadCompleted", end)
            arrived = self.organisation.files.path_of(end["result"]["fileId"]).read_bytes()
            self.assertTrue(arrived == files[end["sessionId"]].read_bytes(), end["sessionId"])

    def test_signing_out_ends_an_upload_and_the_next_session_can_have_it(self):
        self.set_fault("silence", "/api/file/upload/chunk")
        self.begin()
        self.wait_for_requests(1)
        self.page.ask("logout")
        self.organisation.faults = {}
        self.page.answer("login", userId="hana", password="trial")
        self.begin()
        self.assert_arrives()

        self.set_fault("silence")  # and the program ends in order all the same
        for _ in range(5):
            self.page.answer("uploadFile", nativeTempId=str(self.file))
        self.wait_for_requests(5, "/api/media/file/upload")
