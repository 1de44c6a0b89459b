import threading
import time

from fixture import EndToEndTest
from processes import wait_until
from trial.web import Answer

ROOM = "이두리.*"  # the window's title begins with the name of the only other person in room r2


class Popups(EndToEndTest):
    """A room in a window of its own, beside the main one."""

    def setUp(self):
        super().setUp()
        self.desktop = self.open_desktop(monitors=2)
        self.start()
        self.page.sign_in("hana")
        self.page.wait_for_view("main")

    def start(self):
        self.messenger = self.start_messenger(desktop=self.desktop)
        self.page = self.keep(self.messenger.page())

    def open_room(self):
        """Its window and its page."""
        self.page.click_when_there("#rooms [data-channel-code=r2]")
        self.page.wait_for("document.querySelector('#chats .chat') != null")
        self.page.click("#pop-out")
        window = self.desktop.wait_for_window(ROOM)
        page = self.keep(self.messenger.page("/chat.html"))
        page.wait_for("document.hasFocus() && document.activeElement.id == 'chat-text'")
        return window, page

    def wait_until_closed(self):
        wait_until(lambda: not self.desktop.visible_window(ROOM), "the room's window is gone")

    def test_talk_and_close(self):
        window, page = self.open_room()
        page.wait_for("document.querySelector('#chats .theirs .presence:not([hidden])') != null")
        self.desktop.run("xdotool", "type", "--delay", "50", "hello from the popup")
        self.desktop.run("xdotool", "key", "Return")
        page.wait_for("document.querySelector('#chats').innerText.includes('hello from the popup')")
        page.wait_for("document.querySelector('#chats').lastElementChild.matches('.theirs')")
        self.desktop.click(window, -25, 18)
        self.wait_until_closed()

    def test_take_along_what_one_is_writing(self):
        self.page.click_when_there("#rooms [data-channel-code=r2]")
        self.page.wait_for("document.activeElement.id == 'chat-text'")
        self.page.type("쓰다 만 글")
        _, page = self.open_room()
        page.wait_for("document.querySelector('#chat-text').value == '쓰다 만 글'")
        self.desktop.run("xdotool", "windowactivate", "--sync", self.desktop.wait_for_window("MorvaneTalk"))
        page.wait_for("!document.hasFocus()")
        self.page.click("#rooms [data-channel-code=r2]")
        self.page.wait_for("document.activeElement.id == 'chat-text'")
        self.assertEqual(self.page.run("document.activeElement.value"), "")
        self.page.type("또 쓴 글")
        self.page.click("#pop-out")
        page.wait_for("document.querySelector('#chat-text').value == '쓰다 만 글\\n또 쓴 글'")

    def test_show_what_came_while_the_line_was_away(self):
        _, page = self.open_room()
        kel, rooms = self.organisation.kel, self.organisation.rooms
        kel.stop()
        self.page.wait_for("document.querySelector('#connection').dataset.state == 'down'")
        rooms.send(rooms.by_code["r2"], "u2", "그동안 온 메시지")
        kel.start()
        page.wait_for("document.querySelector('#chats').innerText.includes('그동안 온 메시지')", 60)

    def test_work_while_a_picture_in_them_does_not_come(self):
        picture = threading.Event()
        self.addCleanup(picture.set)
        self.organisation.web.serve("/static/qz/picture", lambda _: Answer(200 if picture.wait(60) else 404))
        self.organisation.web.serve("/static/qz/slow.html", lambda _: Answer(
            200, b"<title>0</title><img src='picture'><script>initPage = () => ++document.title;</script>", "text/html"))
        self.page.run("WindowsBridge.postMessage(JSON.stringify("
                      "{ action: 'openWindow', type: 'other', htmlFile: 'slow.html', displayName: 'slow' }))")
        self.desktop.wait_for_window("slow")
        page = self.keep(self.messenger.page("/slow.html"))
        page.wait_for("document.title == 1")
        self.assertEqual(page.run("document.readyState"), "interactive")
        picture.set()
        page.wait_for("document.readyState == 'complete'")
        time.sleep(1)
        self.assertEqual(page.run("document.title"), "1")

    def test_stay_where_the_user_puts_them(self):
        window, _ = self.open_room()
        left, top, width, height = self.desktop.place_of(window)
        self.desktop.drag(window, 100, 18, 800, 40)
        place = (left + 800, top + 40, width, height)
        wait_until(lambda: self.desktop.place_of(window) == place, "moved by its caption, to the other monitor")
        self.desktop.click(window, -25, 18)
        self.wait_until_closed()
        self.assertEqual(self.desktop.place_of(self.open_room()[0]), place)

        self.assertEqual(self.messenger.stop(), 0)
        self.start()
        self.assertEqual(self.desktop.place_of(self.open_room()[0]), place)

    def test_close_when_the_server_signs_the_user_out_while_they_ask_something(self):
        for question in ("alert('?')", "confirm('?')", "prompt('?')", "input.click()"):
            with self.subTest(question):
                window, page = self.open_room()
                shown = self.desktop.visible_windows_of("Morvane-Talk")
                page.run(f"""
                    const input = Object.assign(document.createElement('input'), {{ type: 'file' }});
                    onkeydown = () => {question};""")
                self.desktop.run("xdotool", "key", "F2")
                wait_until(lambda: self.desktop.visible_windows_of("Morvane-Talk") - shown, "the question")
                self.organisation.kel.kick("u1")
                self.wait_until_closed()
                self.page.sign_in("hana")
                self.page.wait_for_view("main")

    def test_lead_the_main_page_somewhere(self):
        self.page.click("#people-tab")
        self.page.click("#pop-out-people")
        panel = self.keep(self.messenger.page("/index.html?"))
        panel.click_when_there("#buddies [data-user-id=u2]")
        self.page.wait_for("document.querySelector('#profile h1').textContent == '이두리'")

    def test_close_when_the_user_signs_out(self):
        self.open_room()
        self.page.click("#sign-out")
        self.wait_until_closed()
        self.page.wait_for_view("sign-in")
