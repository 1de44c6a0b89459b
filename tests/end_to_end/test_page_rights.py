import json
import os
import time

from fixture import EndToEndTest
from processes import wait_until
from trial.web import Answer, WebServer

PAGE = """<!doctype html><meta charset=utf-8><title>보고서</title>
<h1>보고서</h1><button>하기</button><textarea></textarea><figure style='background: gold'>그림</figure>"""
PROGRAM = "Morvane-Talk"

COPY_PICTURE = """
const canvas = new OffscreenCanvas(3, 2);
canvas.getContext('2d').fillRect(0, 0, 3, 2);
await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);"""
PASTE_PICTURE = """
const [item] = await navigator.clipboard.read();
const picture = await createImageBitmap(await item.getType('image/png'));
return [picture.width, picture.height];"""
FILL_SCREEN = "await document.querySelector('figure').requestFullscreen();"
LISTEN = "return (await navigator.mediaDevices.getUserMedia({ audio: true })).getTracks().length;"


class PageRights(EndToEndTest):
    """What the organisation's own pages may do with the desktop, as in any browser, and outside pages may not."""

    def setUp(self):
        super().setUp()
        self.installation.variables["QTWEBENGINE_CHROMIUM_FLAGS"] = "--use-fake-device-for-media-stream"
        self.outside = WebServer(self.organisation.authority)
        self.addCleanup(self.outside.close)
        for server in (self.organisation.web, self.outside):
            server.serve("/page", lambda _: Answer(200, PAGE.encode(), "text/html"))
            server.serve("/file", lambda _: Answer(200, b"figures", headers={
                "Content-Disposition": "attachment; filename*=UTF-8''%EB%B3%B4%EA%B3%A0.csv"}))
        self.opened = self.give_desktop_a_browser()
        self.desktop = self.open_desktop()
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.page = self.keep(self.messenger.page())
        self.page.wait_for_view("sign-in")
        self.window = self.desktop.wait_for_window("MorvaneTalk")

    def give_desktop_a_browser(self):
        """The file in which it notes what it is asked to open."""
        browser, opened = self.folder / "browser/xdg-open", self.folder / "opened"
        browser.parent.mkdir()
        browser.write_text(f'#!/bin/sh\necho "$1" >> "{opened}"\n')
        browser.chmod(0o755)
        self.installation.variables["PATH"] = f"{browser.parent}:{os.environ['PATH']}"
        return opened

    def open_page(self, server):
        self.page.run(f"location.href = '{server.address}/page'")
        self.page.wait_for("document.title == '보고서'")

    def click_to(self, script):
        self.page.run(f"""document.querySelector('button').onclick = async () => {{
            window.outcome = null;
            window.outcome = await (async () => {{ {script} }})().then((value) => value ?? 'done', () => 'refused');
        }};""")
        self.page.click("button")

    def outcome_of(self, script):
        self.click_to(script)
        return self.page.wait_for("window.outcome")

    def dialogs(self):
        shown = self.desktop.visible_windows_of(PROGRAM)
        return {window for window in shown if self.desktop.place_of(window)[2] > 50} - {self.window}  # nor the tray icon

    def press_in_dialog(self, key):
        dialog, = wait_until(self.dialogs, "a dialog")
        self.desktop.run("xdotool", "windowactivate", "--sync", dialog, "key", key)
        wait_until(lambda: not self.dialogs(), "the dialog is answered")

    def downloads(self):
        return sorted(file.name for file in self.installation.home.glob("Downloads/*"))

    def test_our_pages_copy_and_paste(self):
        self.open_page(self.organisation.web)
        self.assertEqual(self.outcome_of("await navigator.clipboard.writeText('한글');"), "done")
        self.assertEqual(self.outcome_of("return navigator.clipboard.readText();"), "한글")
        self.page.click("textarea")
        self.desktop.run("xdotool", "windowactivate", "--sync", self.window, "key", "ctrl+v")
        self.page.wait_for("document.querySelector('textarea').value == '한글'")

        self.assertEqual(self.outcome_of(COPY_PICTURE), "done")
        self.assertEqual(self.outcome_of(PASTE_PICTURE), [3, 2])

    def test_our_pages_save_print_and_fill_the_screen(self):
        self.open_page(self.organisation.web)
        for _ in range(2):
            self.click_to("location.href = '/file';")
        wait_until(lambda: self.downloads() == ["보고 (1).csv", "보고.csv"], "both files arrive")

        self.click_to("print();")
        self.press_in_dialog("Return")
        pdf = self.installation.home / "print.pdf"
        wait_until(lambda: pdf.exists() and b"%%EOF" in pdf.read_bytes(), "the page is printed")

        place = self.desktop.place_of(self.window)
        self.assertEqual(self.outcome_of(FILL_SCREEN), "done")
        self.page.wait_for("innerWidth == 1920 && innerHeight == 1200")
        self.desktop.run("xdotool", "key", "Escape")
        self.page.wait_for("!document.fullscreenElement")
        wait_until(lambda: self.desktop.place_of(self.window) == place, "the window has its place again")

    def test_our_pages_listen_when_the_user_allows_it_once(self):
        self.open_page(self.organisation.web)
        self.click_to(LISTEN)
        self.press_in_dialog("Return")
        self.assertEqual(self.page.wait_for("window.outcome"), 1)
        self.assertEqual(self.outcome_of(LISTEN), 1)
        self.assertEqual(self.outcome_of("return Notification.requestPermission();"), "denied")

    def test_outside_pages_do_nothing_of_it(self):
        self.open_page(self.organisation.web)
        self.assertEqual(self.outcome_of("await navigator.clipboard.writeText('secret');"), "done")
        self.open_page(self.outside)
        for script in ("return navigator.clipboard.readText();", PASTE_PICTURE, COPY_PICTURE, FILL_SCREEN, LISTEN):
            self.assertEqual(self.outcome_of(script), "refused", script)
        self.click_to("print(); location.href = '/file';")
        time.sleep(1)  # nothing tells that nothing will come
        self.assertEqual(self.dialogs(), set())
        self.assertEqual(self.downloads(), [])
        self.assertFalse(self.opened.exists())

    def test_the_browser_saves_what_an_outside_page_offers_in_its_own_window(self):
        request = json.dumps({"action": "openUrl", "url": f"{self.outside.address}/page"})
        self.page.run(f"WindowsBridge.postMessage({json.dumps(request)})")
        page = self.keep(self.messenger.page(self.outside.address))
        page.wait_for("document.title == '보고서'")
        page.run("location.href = '/file'")
        wait_until(self.opened.exists, "the browser is asked")
        self.assertEqual(self.opened.read_text(), f"{self.outside.address}/file\n")
        self.assertEqual(self.downloads(), [])
