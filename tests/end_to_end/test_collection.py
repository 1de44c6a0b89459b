import json
from pathlib import Path

import processes
from fixture import EndToEndTest
from trial.pictures import draw_landscape

# What each way to an address leads to, one after the other: a picture's width, or nothing.
SCRIPT = """
    const settle = (element, place) => new Promise((next) => {
        element.onload = () => next(element.naturalWidth ?? 'loaded');
        element.onerror = () => next('nothing');
        Object.assign(element, place);
        if (!(element instanceof Image)) document.body.append(element);
        setTimeout(next, 1000, 'nothing');
    });
    window.show = (address) => settle(new Image(), { src: address });
    window.read = (address) => {
        const request = new XMLHttpRequest();
        request.open('GET', address, false);
        try { request.send(); } catch { return 'nothing'; }
        return request.responseText;
    };
    window.draw = (address) => new Promise((next) => {
        const picture = new Image();
        picture.crossOrigin = 'anonymous';
        picture.onerror = () => next('nothing');
        picture.onload = () => {
            const canvas = document.createElement('canvas');
            canvas.getContext('2d').drawImage(picture, 0, 0);
            try { next(canvas.toDataURL()); } catch { next('nothing'); }
        };
        picture.src = address;
    });
    window.ran = [];
    window.run = async (address) => {
        for (const [tag, name] of [['iframe', 'src'], ['object', 'data'], ['embed', 'src']])
            await settle(document.createElement(tag), { [name]: address });
        location = address;
        await new Promise((next) => setTimeout(next, 500));
        return window.ran.join() + location.pathname;
    };
"""
SVG = b"""<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"><script>top.ran.push('script')</script></svg>"""


class Collection(EndToEndTest):
    def test_stands_in_a_window_of_its_own(self):
        messenger = self.start_messenger(desktop=self.open_desktop())
        page = self.keep(messenger.page())
        page.sign_in("hana")
        page.wait_for_view("main")
        page.click_when_there("#rooms [data-channel-code=r4]")
        page.wait_for("document.querySelector('#chats .chat') != null")
        page.click("#room-menu summary")
        page.click("#open-collection")
        window = self.keep(messenger.page("/collect.html"))
        for kind, selector, count in (("photo", ".photo img", 12), ("file", ".file", 4), ("link", "a.entry", 4),
                                      ("vote", "div.entry", 3)):
            window.click_when_there(f"[data-kind={kind}]")
            window.wait_for(f"document.querySelectorAll('#items {selector}').length == {count}")
        window.click("[data-kind=photo]")
        window.wait_for("[...document.querySelectorAll('.photo img')].every((photo) => photo.naturalWidth == 200)")
        page.answer("removeChannel", channelCodeList=["r4"])
        window.click("[data-kind=file]")
        window.wait_for("document.querySelector('#items').textContent.includes('불러오지 못했습니다')")


class LocalPhotos(EndToEndTest):
    """Those that lie in the download folder are shown from there."""

    def setUp(self):
        super().setUp()
        self.page = self.sign_in_and_catch_up(self.start_messenger())
        self.page.run(SCRIPT)
        self.room = self.organisation.rooms.by_code["r1"]

    def receive(self, name, content):
        """A colleague's file, which the user has saved. Returns its path."""
        file = self.organisation.files.add(name, content)
        chat = self.organisation.rooms.send(self.room, "u2", name, chatType=2, additional=file)
        place = {"channelCode": "r1", "chatCode": chat["chatCode"]}
        processes.wait_until(lambda: self.page.answer("getChatAround", **place)["chats"], "the file's chat is there")
        return self.page.answer("downloadFile", url=file["url"], fileName=name, fileId=file["fileId"], **place)["path"]

    def find_addresses(self):
        items = self.page.answer("chat.collection", channelCode="r1", kind="photo")["items"]
        return {item["fileName"]: item["localPath"] for item in items}

    def call(self, function, address):
        return self.page.run(f"{function}({json.dumps(address)})")

    def test_show_at_full_size_and_nothing_else_does(self):
        self.receive("산.png", draw_landscape(1200, 900))
        moved = self.installation.home / "moved.png"
        moved.write_bytes(draw_landscape(300, 200))
        self.page.answer("sendChat", channelCode="r1", contents="moved.png", chatType=2, localPath=str(moved),
                         additional=self.organisation.files.add("moved.png", moved.read_bytes()))
        linked = self.receive("linked.png", draw_landscape(300, 200))
        addresses = self.find_addresses()
        self.assertEqual(self.call("show", addresses["산.png"]), 1200)
        self.assertEqual(self.call("read", addresses["산.png"]), "nothing")
        self.assertEqual(self.call("draw", addresses["산.png"]), "nothing")
        self.assertIsNone(addresses["moved.png"])
        Path(linked).unlink()
        Path(linked).symlink_to(moved)
        self.assertEqual(self.call("show", addresses["linked.png"]), "nothing")

    def test_an_svg_is_a_picture_and_no_page(self):
        self.receive("그림.svg", SVG)
        address = self.find_addresses()["그림.svg"]
        self.assertEqual(self.call("show", address), 30)
        self.assertEqual(self.call("run", address), "/static/qz/index.html")

    def test_are_gone_after_a_sign_out(self):
        for name in ("a.png", "b.png"):
            self.receive(name, draw_landscape(300, 200))
        addresses = self.find_addresses()
        self.assertEqual(self.call("show", addresses["a.png"]), 300)
        self.page.ask("logout")
        # What was shown once stays in the page's memory.
        self.assertEqual(self.call("show", addresses["b.png"]), "nothing")
