import base64
import json
import random

import processes
from fixture import EndToEndTest
from trial.pictures import draw_landscape

FILES = "/api/media/file/download/"

SCRIPT = """
    // The event with which an original image ends, as soon as it does.
    window.fetchOriginal = (url, fileName) => new Promise((settle) => {
        addEventListener('message', ({ data }) => {
            if (/^originalImage(Completed|Failed)$/.test(data.event)) settle(data);
        });
        WindowsBridge.postMessage(JSON.stringify({ action: 'getOriginalImage', url, fileName }));
    });
"""


class Photos(EndToEndTest):
    def set_fault(self, path, fault):
        self.organisation.faults = {"rest": {path: fault}} if fault else {}

    def test_a_colleagues_photo_shows_its_thumbnail_and_opens_whole(self):
        opened = self.installation.record_openings()
        page = self.keep(self.start_messenger(desktop=self.open_desktop()).page())
        page.sign_in("hana")
        page.wait_for_view("main")
        page.click_when_there("#rooms [data-channel-code=r1]")
        photo = draw_landscape(1200, 900)
        additional = self.organisation.files.add_photo("산.png", photo, draw_landscape(240, 180))
        self.organisation.rooms.send(self.organisation.rooms.by_code["r1"], "u2", "산.png", chatType=2,
                                     additional=additional)
        page.wait_for("document.querySelector('.photo img')?.naturalWidth == 240")
        page.click(".photo")
        processes.wait_until(opened.exists, "the photo is open")
        path = self.installation.home / "Documents/MorvaneTalk 받은 파일/산.png"
        self.assertEqual(opened.read_text(), f"{path}\n")
        self.assertEqual(path.read_bytes(), photo)

    def test_signing_out_ends_what_is_on_its_way_and_the_next_session_can_have_it(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        page.run(SCRIPT)
        photo, thumbnail = random.randbytes(3 << 20), draw_landscape(24, 18)
        additional = self.organisation.files.add_photo("a.png", photo, thumbnail)
        attached = {"channelCode": "r1", "contents": "b.txt", "chatType": 8,
                    "additional": {"fileName": "b.txt", "base64": base64.b64encode(photo[:200_000]).decode()}}

        def sign_in_again():
            page.ask("logout")
            self.organisation.faults = {}
            page.answer("login", userId="hana", password="trial")

        self.set_fault(FILES, "silence")
        page.run(f"""WindowsBridge.postMessage('{{"action":"getThumbnail","thumbnail":"{additional["thumbnail"]}"}}')""")
        self.wait_for_request("GET", additional["thumbnail"])
        sign_in_again()
        source = page.answer("getThumbnail", thumbnail=additional["thumbnail"])["src"]
        shown = page.run(f"new Promise((settle) => {{ const picture = new Image(); picture.src = {json.dumps(source)};"
                         "picture.onload = () => settle(picture.naturalWidth); })")
        self.assertEqual(shown, 24)

        self.set_fault(FILES, "stuck")
        page.run(f"fetchOriginal('{additional['fileUrl']}', 'a.png'); 0")
        self.wait_for_request("GET", additional["fileUrl"])
        sign_in_again()
        end = page.run(f"fetchOriginal('{additional['fileUrl']}', 'a.png')")
        self.assertEqual(end["event"], "originalImageCompleted")
        received = self.installation.home / "Documents/MorvaneTalk 받은 파일"
        self.assertEqual((received / "a.png").read_bytes(), photo)

        self.set_fault("/api/media/file/upload", "silence")
        page.run(f"WindowsBridge.postMessage({json.dumps(json.dumps(attached | {'action': 'sendChat'}))})")
        self.wait_for_request("POST", "/api/media/file/upload")
        sign_in_again()
        self.organisation.people.expire_access_tokens()
        page.answer("sendChat", **attached)
        (chat,) = [chat for chat in self.organisation.rooms.by_code["r1"].chats if chat["contents"] == "b.txt"]
        self.assertEqual(self.organisation.files.path_of(chat["additional"]["fileId"]).read_bytes(),
                         photo[:200_000])
        self.assertNotIn("base64", chat["additional"])

    def wait_for_request(self, method, path):
        processes.wait_until(lambda: f"{method} {path}" in self.organisation.heard, f"the program asks for {path}")


class Export(EndToEndTest):
    def test_a_rooms_chats_become_a_text_file(self):
        desktop = self.open_desktop()
        page = self.keep(self.start_messenger(desktop=desktop).page())
        page.sign_in("hana")
        page.wait_for_view("main")
        page.click_when_there("#rooms [data-channel-code=r2]")
        page.wait_for("document.activeElement.id == 'chat-text'")
        page.type("안녕 <하세요>")
        page.press("Enter")
        page.wait_for("document.querySelector('#chats').innerText.includes('안녕 <하세요>')")
        page.run("""window.answer = new Promise((settle) => { window._exportChatResolve = settle; });
                    WindowsBridge.postMessage('{"action": "exportChat", "channelCode": "r2"}')""")
        dialog = desktop.wait_for_window("다른 이름으로 저장")
        desktop.run("xdotool", "windowactivate", "--sync", dialog, "key", "--delay", "300", "Return")
        path = self.folder / page.run("answer")["path"]
        self.assertRegex(path.name, r"^\[대화\]이두리_\d{17}\.txt$")
        lines = path.read_text("utf-8-sig").splitlines()
        self.assertRegex("\n".join(lines), r"(?m)^\[\d\d:\d\d\] 김하나: 안녕 <하세요>$")  # he may have answered
