import base64
import json
import random
import resource
import subprocess
from pathlib import Path

import processes
import widgets
from fixture import EndToEndTest

FILES = "/api/media/file/download/"

SCRIPT = """
    window.progress = {};  // by file id, in percent
    addEventListener('message', ({ data }) => {
        if (data.event === 'fileDownloadProgress') progress[data.sessionId] = data.percent;
    });
    // Gives the file's path, or an object with the error.
    window.download = (file, action = 'downloadFile') => new Promise((settle) => {
        const id = `${action}${file.fileId}`;
        window[`_${id}Resolve`] = ({ path, ...failure }) => settle(path ?? failure);
        window[`_${id}Reject`] = settle;
        WindowsBridge.postMessage(JSON.stringify({ ...file, action, _callbackId: id }));
    });
"""


class Downloads(EndToEndTest):
    def setUp(self):
        super().setUp()
        self.received = self.installation.home / "Documents/MorvaneTalk 받은 파일"

    def open_page(self, messenger=None):
        self.page = self.sign_in_and_catch_up(messenger or self.start_messenger())
        self.page.run(SCRIPT)
        return self.page

    def offer(self, name, content):
        """Sends the file into a room, where the page finds it. Returns what that says of it when it asks for it."""
        room = self.organisation.rooms.by_code["r1"]
        file = self.organisation.files.add(name, content)
        chat = self.organisation.rooms.send(room, "u2", "", chatType=8, additional=file)
        processes.wait_until(
            lambda: self.page.answer("getChatList", channelCode=room.code)["chats"][0]["chatCode"] == chat["chatCode"],
            f"{name} is in the room")
        return {"url": file["fileUrl"], "fileId": file["fileId"], "fileName": name, "channelCode": room.code,
                "chatCode": chat["chatCode"]}

    def set_fault(self, fault):
        self.organisation.faults = {"rest": {FILES: fault}} if fault else {}

    def count_requests(self):
        return sum(FILES in heard for heard in self.organisation.heard)

    def download(self, page, file):
        return page.run(f"download({json.dumps(file)})")

    def begin_download(self, page, file, percent):
        """Until so much of it is there. Half of what was missing comes, and no more."""
        self.set_fault("stuck")
        page.run(f"window.answer = download({json.dumps(file)}); 0")
        page.wait_for(f"progress['{file['fileId']}'] >= {percent}")

    def tell(self, page, action, file):
        page.run(f"WindowsBridge.postMessage('{json.dumps({'action': action, 'fileCode': file['fileId']})}')")

    def test_a_file_arrives_whole_though_the_line_breaks_and_the_user_makes_a_pause(self):
        page, content = self.open_page(), random.randbytes(8 << 20)
        file = self.offer("보고서.pdf", content)
        self.set_fault("cut short")
        for _ in range(2):
            self.assertEqual(self.download(page, file)["errorMessage"], "응답 수신 실패")
        self.assertFalse(list(self.received.glob("*")))

        self.begin_download(page, file, 80)
        self.tell(page, "pauseDownload", file)
        self.organisation.people.expire_access_tokens()
        self.set_fault(None)
        self.tell(page, "resumeDownload", file)
        self.assertEqual(page.run("answer"), str(self.received / "보고서.pdf"))
        # Twice to the break, once to the pause, and behind it once with either token.
        self.assertEqual(self.count_requests(), 5)
        self.assertEqual((self.received / "보고서.pdf").read_bytes(), content)

    def test_each_chat_has_its_own_file_whatever_its_name(self):
        names = ["image.png"] * 20 + ["../../.config/autostart/x.desktop", "한" * 90 + ".pdf", ".."]
        contents = [random.randbytes(20_000) for _ in names]
        page = self.open_page()
        files = [self.offer(*file) for file in zip(names, contents)]
        paths = page.run(f"Promise.all({json.dumps(files)}.map((file) => download(file)))")
        self.assertEqual(len(list(self.received.iterdir())), len(names))
        for file, path, content in zip(files, paths, contents):
            copy = page.answer("checkFileExists", **file)
            self.assertEqual(copy["path"], path)
            self.assertEqual((self.received / path.rpartition("/")[2]).read_bytes(), content)
            self.assertEqual(self.download(page, file), path)

    def test_a_failed_download_leaves_no_file(self):
        messenger = self.installation.start(restore_signals=False)  # else the first full disk would end the program
        self.addCleanup(self.assert_ends_well, messenger)
        page, file = self.open_page(messenger), self.offer("표.xlsx", random.randbytes(9 << 20))
        for fault, message in (("page 502", "HTTP 502: <!doctype"), ("page 200", "HTTP 200: <!doctype"),
                               ("error 5", "errorCode=5"), (404, "HTTP 404")):
            self.set_fault(fault)
            self.assertIn(message, self.download(page, file)["errorMessage"])
        self.set_fault(None)
        limits = resource.prlimit(messenger.process.pid, resource.RLIMIT_FSIZE, (8 << 20, resource.RLIM_INFINITY))
        self.assertEqual(self.download(page, file)["errorMessage"], "파일 쓰기 실패")
        self.assertFalse(list(self.received.glob("*")))

        resource.prlimit(messenger.process.pid, resource.RLIMIT_FSIZE, limits)
        self.assertEqual(self.download(page, file), str(self.received / "표.xlsx"))

    def test_signing_out_ends_a_download_and_the_next_session_can_have_it(self):
        page, content = self.open_page(), random.randbytes(3 << 20)
        file = self.offer("image.png", content)
        self.begin_download(page, file, 30)
        page.ask("logout")
        self.assertNotEqual(page.run("answer")["errorCode"], 0)
        self.set_fault(None)
        page.answer("login", userId="hana", password="trial")
        self.assertEqual(self.download(page, file), str(self.received / "image.png"))
        self.assertEqual((self.received / "image.png").read_bytes(), content)

        self.set_fault("silence")  # and the program ends in order all the same
        others = [self.offer(f"{number}.png", content) for number in range(5)]
        page.run(f"{json.dumps(others)}.forEach((file) => download(file))")
        processes.wait_until(lambda: self.count_requests() >= 7, "all are under way")

    def start_file_manager(self, desktop):
        """It prints what it is asked to show."""
        manager = processes.start(["/usr/bin/python3", Path(__file__).with_name("file_manager.py")],
                                  env=desktop.environment, stdout=subprocess.PIPE)
        self.addCleanup(manager.stdout.close)
        self.addCleanup(processes.stop, manager)
        self.assertEqual(processes.read_line(manager.stdout.fileno()), "ready")
        return manager.stdout.fileno()

    def test_no_command_runs_that_comes_in_a_file(self):
        self.installation.variables["XDG_CURRENT_DESKTOP"] = "XFCE"  # where `xdg-open` runs desktop entries
        desktop = self.open_desktop()
        shown = self.start_file_manager(desktop)
        page, trace = self.open_page(self.start_messenger(desktop=desktop)), self.folder / "it has run"
        entry = f"[Desktop Entry]\nType=Application\nName=연봉표\nExec=touch '{trace}'\n".encode()
        names = ["연봉표.pdf.desktop", "연봉표.so.1.desktop", "연봉표"]
        paths = [self.download(page, self.offer(name, entry)) for name in names]
        # A script that somebody has got into the page needs no click.
        address = f"data:text/plain;base64,{base64.b64encode(entry).decode()}"
        paths.append(page.answer("downloadFile", url=address, fileName="사진.desktop")["path"])
        for path in paths:
            self.assertTrue(page.answer("openFile", path=path)["success"])
            self.assertEqual(processes.read_line(shown), Path(path).as_uri())
        self.assertFalse(trace.exists())

    def test_the_desktop_opens_files_and_asks_where_to_save_them(self):
        opened = self.installation.record_openings()
        desktop = self.open_desktop()
        page, file = self.open_page(self.start_messenger(desktop=desktop)), self.offer("a:b.txt", b"1234")
        path = self.download(page, file)

        def wait_for_opened(expected):
            processes.wait_until(lambda: opened.exists() and opened.read_text() == f"{expected}\n", "it is open")

        self.assertTrue(page.answer("openFile", path=path)["success"])
        wait_for_opened(path)
        self.assertTrue(page.answer("openFileLocation", path=path)["success"])
        wait_for_opened(self.received)  # there is no file manager that could select the file
        shown = self.start_file_manager(desktop)
        self.assertTrue(page.answer("openFileLocation", path=path)["success"])
        self.assertEqual(processes.read_line(shown), Path(path).as_uri())

        def begin_to_save():
            page.run(f"window.answer = download({json.dumps(file)}, 'saveAs'); 0")
            return desktop.wait_for_window("다른 이름으로 저장")

        target = self.received.parent / "a_b.txt"
        for is_there in (False, True):
            desktop.run("xdotool", "windowactivate", "--sync", begin_to_save(), "key", "Return")
            if is_there:
                widgets.press(desktop, "바꾸기")
            self.assertEqual(page.run("answer"), str(target))
            self.assertEqual(target.read_bytes(), b"1234")
            target.write_bytes(b"older")
        begin_to_save()
        page.ask("logout")
        self.assertEqual(page.run("answer")["errorMessage"], "session changed")
        processes.wait_until(lambda: not desktop.visible_window("다른 이름으로 저장"), "the dialog has gone")
