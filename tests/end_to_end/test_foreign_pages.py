import json
import time
from pathlib import Path

from fixture import EndToEndTest
from processes import be_patient
from trial.web import Answer, WebServer

SPY = Path(__file__).with_name("spy.html")

# Asks again at each answer until the very end of the document, so that some are always on their way when the next one
# begins. Asking faster than a busy program answers would hold up the next document itself.
ASK_AND_LEAVE = """
for (let i = 0; i < 100; i += 1) {
    const ask = () => {
        window.WindowsBridge.postMessage(JSON.stringify({ action: 'getPopupContext', _callbackId: `late${i}` }));
    };
    window[`_late${i}Resolve`] = ask;
    ask();
}
location.href = '%s';"""


class ForeignPages(EndToEndTest):
    """A link opened in place shows a page that isn't ours in the window that is."""

    def setUp(self):
        super().setUp()
        def spy(_):
            return Answer(200, SPY.read_bytes(), "text/html")
        other_server = WebServer(self.organisation.authority)
        self.addCleanup(other_server.close)
        other_server.serve("/", spy)
        self.organisation.web.serve("/spy", spy)
        self.foreign_addresses = {
            "another port": f"{other_server.address}/spy",
            "another host": f"https://127.0.0.1:{self.organisation.web.port}/spy",
        }

    def test_hear_nothing_and_command_nothing(self):
        for place, address in self.foreign_addresses.items():
            with self.subTest(place), self.start_messenger() as messenger, messenger.page() as page:
                # An answer reaches the wrong document only within the moment in which one follows the other. A seventh
                # document within ten seconds would not be opened any more.
                for _ in range(2):
                    self.leave_while_answers_come(page, address)
                    self.assertEqual(page.run("heard"), [])
                    self.return_to_own_page(page)

                self.leave_while_answers_come(page, address)
                page.run("commandTheProgram({ action: 'getAppInfo' })")
                page.run("commandTheProgram({ action: 'finishApp' })")
                self.make_program_send_an_event()
                time.sleep(0.5)  # nothing tells that nothing will come
                self.assertEqual(page.run("heard"), [])

    def test_hear_nothing_and_command_nothing_in_a_window_of_their_own(self):
        messenger = self.start_messenger()
        main_page = self.sign_in_and_catch_up(messenger)
        for room, address in zip(("r1", "r2"), self.foreign_addresses.values()):
            request = json.dumps({"action": "openWindow", "type": "chat", "channelCode": room})
            main_page.run(f"WindowsBridge.postMessage({json.dumps(request)})")
            page = self.keep(messenger.page("/chat.html"))
            page.wait_for("document.querySelector('#chats .chat') != null")
            page.run(ASK_AND_LEAVE % address)
            page.wait_for("Array.isArray(window.heard)")
            self.assert_outside(page)

    def test_hear_nothing_and_command_nothing_in_a_window_made_for_them(self):
        messenger = self.start_messenger()
        main_page = self.sign_in_and_catch_up(messenger)
        for address, title in zip(self.foreign_addresses.values(), ("", "below a caption of ours")):
            request = json.dumps({"action": "openUrl", "url": address, "title": title})
            main_page.run(f"WindowsBridge.postMessage({json.dumps(request)})")
            page = self.keep(messenger.page(address))
            page.wait_for("Array.isArray(window.heard)")
            self.assert_outside(page)

    def assert_outside(self, page):
        page.run("commandTheProgram({ action: 'getAppInfo' })")
        page.run("commandTheProgram({ action: 'closeWindow' })")
        self.make_program_send_an_event()
        time.sleep(0.5)  # nothing tells that nothing will come
        self.assertEqual(page.run("[heard, window._kelInitData]"), [[], None])

    def test_never_take_the_place_of_the_cards(self):
        messenger = self.start_messenger()
        news = {"action": "showNotification", "type": "chat", "id": "r1", "userId": "u2", "title": "두리", "text": "네"}
        self.sign_in_and_catch_up(messenger).run(f"WindowsBridge.postMessage(JSON.stringify({json.dumps(news)}))")
        cards = self.keep(messenger.page("/notification.html"))
        cards.wait_for("window.isStillThere = document.querySelector('#cards .line') != null")
        for address in self.foreign_addresses.values():
            cards.run(f"location.href = '{address}'")
            time.sleep(0.3)  # nothing tells that nothing will come
            self.assertTrue(cards.run("window.isStillThere"))

    def leave_while_answers_come(self, page, address):
        page.wait_for_view("sign-in")
        page.run(ASK_AND_LEAVE % address)
        page.wait_for("Array.isArray(window.heard)")

    def return_to_own_page(self, page):
        page.run(f"location.href = '{self.organisation.web.address}/static/qz/index.html'")
        page.wait_for_view("sign-in")

    def make_program_send_an_event(self):
        self.assertEqual(self.start_messenger("varnetalk://open?t=ticket").process.wait(be_patient(20)), 0)
