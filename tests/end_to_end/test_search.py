import os

from fixture import EndToEndTest
from processes import wait_until
from trial.colleagues import mention

SOON = 4  # seconds
EDITED = 0x0283


class Search(EndToEndTest):
    """Everything that this machine has is found, and nothing that it mustn't show."""

    def setUp(self):
        super().setUp()
        self.rooms = self.organisation.rooms
        self.room = self.rooms.by_code["r1"]
        self.page = self.sign_in_and_catch_up(self.start_messenger())

    def find(self, query):
        """The texts of the chats found."""
        answer = self.page.answer("search.query", requestId="1", query=query, types=["chat"])
        return [item["snippet"] for item in answer["items"]]

    def wait_for(self, query, texts):
        wait_until(lambda: self.find(query) == texts, f"{query!r} finds {texts}", SOON)

    def test_follows_whatever_happens_to_a_message(self):
        burning = {"chatType": 1 | 0x8000, "additional": {"burnSeconds": 60}}
        self.rooms.send(self.room, "u2", "암호는 사과나무입니다", **burning)
        chat = self.rooms.send(self.room, "u2", "사과나무 심으러 가요")
        self.wait_for("사과나무", ["사과나무 심으러 가요"])
        self.rooms.tell_of_change(self.room, chat, "u2", EDITED, contents="배나무 심으러 가요")
        self.wait_for("배나무", ["배나무 심으러 가요"])
        self.assertEqual(self.find("사과나무"), [])
        self.organisation.chat_changes.delete(self.room, chat, "u2")
        self.wait_for("배나무", [])

        self.rooms.send(self.room, "u2", "감나무도 좋아요")
        self.wait_for("감나무도", ["감나무도 좋아요"])
        self.organisation.kel.stop()
        self.page.wait_for("document.querySelector('#connection').dataset.state == 'down'")
        self.wait_for("감나무도", ["감나무도 좋아요"])
        self.organisation.kel.start()
        self.page.wait_for("document.querySelector('#connection').dataset.state == 'back'")
        self.rooms.remove_member(self.room, "u2", "u1")
        wait_until(lambda: not self.find("감나무도"), "nothing of a room that one has left")

    def test_ends_with_the_session(self):
        self.rooms.send(self.rooms.by_code["r2"], "u2", "하나 씨만 보세요")
        self.wait_for("하나 씨만", ["하나 씨만 보세요"])
        self.page.ask("logout")
        for action in ("search.query", "palette.query", "mention.list", "mention.count", "palette.capabilities"):
            outcome, answer = self.page.ask(action, requestId="1", query="하나")
            self.assertEqual((outcome, answer["code"]), ("Reject", "auth_required"), action)
        self.assertEqual(self.page.answer("mention.candidates", contextRef="r1")["candidates"], [])

        self.assertEqual(self.page.ask("login", userId="sena", password="trial")[0], "Resolve")
        wait_until(lambda: self.find("회의"), "the next account's chats are there", 60)
        self.assertEqual(self.find("하나 씨만"), [])

    def test_answers_the_last_letter_and_gives_up_the_others_at_most(self):
        outcomes = self.page.run("""Promise.all([...'회의 자료'].map((_, i, letters) => new Promise((settle) => {
            window[`_s${i}Resolve`] = ({ groups }) => settle(groups.length);
            window[`_s${i}Reject`] = ({ code }) => settle(code);
            const query = letters.slice(0, i + 1).join('');
            const search = { action: 'search.query', _callbackId: `s${i}`, requestId: `s${i}`, queryGeneration: i, query };
            WindowsBridge.postMessage(JSON.stringify(search));
        })))""")
        self.assertEqual(outcomes[-1], 5)
        self.assertLessEqual(set(outcomes), {5, "cancelled"})


class Finding(EndToEndTest):
    """As people do it on the page."""

    def open_page(self):
        self.messenger = self.start_messenger()
        page = self.keep(self.messenger.page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        if page.wait_for("document.querySelector('#root').dataset.view") != "main":
            page.sign_in("hana")
        page.wait_for_view("main")
        page.wait_for("document.querySelector('#rooms .room') != null")
        return page

    def test_a_mention_is_seen_at_once_and_stays_seen(self):
        page, room = self.open_page(), self.organisation.rooms.by_code["r1"]
        page.wait_for("document.querySelector('#mention-lines .hint') != null")
        chat = self.organisation.rooms.send(room, "u2", "@김하나 확인 부탁드려요", additional=mention("u1"))
        page.wait_for("document.querySelector('#unread-mentions').innerText == '1'", SOON)
        page.click("#mentions-tab")
        self.assertIn(room.name, page.run("document.querySelector('#mention-lines .name').innerText"))
        page.click("#mention-lines .line")
        page.wait_for(f"document.querySelector('.found')?.dataset.chatCode == '{chat['chatCode']}'")
        page.wait_for("document.querySelector('#unread-mentions').hidden")

        for is_store_lost in (False, True):
            self.assertEqual(self.messenger.stop(), 0)
            if is_store_lost:
                for file in self.installation.home.rglob("chats.db*"):
                    file.unlink()
            page = self.open_page()
            page.wait_for("""(document.querySelector('#mentions-tab').click(),
                              document.querySelector('#mention-lines .line') != null)""")
            self.assertTrue(page.run("document.querySelector('#unread-mentions').hidden"))

    def test_mentions_go_with_their_room_also_on_a_busy_disk(self):
        busy = self.folder / "busy"
        self.installation.variables |= {
            "LD_PRELOAD": f"{os.environ['MORVANE_BUILD']}/lib/libslow_disk.so", "BUSY_DISK": str(busy),
            "ASAN_OPTIONS": "verify_asan_link_order=0"}
        page, rooms = self.open_page(), self.organisation.rooms
        page.wait_for("document.querySelector('#mention-lines .hint') != null")
        for code in ("r1", "r3"):
            rooms.send(rooms.by_code[code], "u2", "@김하나 확인 부탁드려요", additional=mention("u1"))
        page.wait_for("document.querySelector('#unread-mentions').innerText == '2'", SOON)
        busy.touch()
        rooms.remove_member(rooms.by_code["r1"], "u2", "u1")
        page.wait_for("document.querySelector('#unread-mentions').innerText == '1'")
        busy.unlink()

    def test_whoever_is_mentioned_hears_of_it(self):
        page, room = self.open_page(), self.organisation.rooms.by_code["r1"]
        page.click("#rooms [data-channel-code=r1]")
        page.wait_for("document.querySelector('#chats .chat') != null")
        page.click("#chat-text")
        page.type("@두리")
        page.wait_for("document.querySelector('#mention-candidates .line') != null")
        page.press("Enter")
        page.type("안녕하세요")
        page.click("#composer button:last-child")
        chat = wait_until(lambda: room.chats[-1] if "안녕하세요" in room.chats[-1]["contents"] else None, "the chat")
        self.assertEqual(chat["contents"], "<p>@이두리 안녕하세요</p>")
        self.assertEqual(chat["additional"]["mention"]["mentions"][0]["userId"], "u2")
        page.wait_for("document.querySelector('#unread-mentions').innerText == '1'")  # he answers

    def test_the_search_leads_to_each_kind_of_thing(self):
        page = self.open_page()
        wait_until(lambda: page.answer("search.query", requestId="1", query="회의 자", types=["note"])["items"], "the notes")
        page.wait_for("!document.querySelector('#search').disabled")
        page.click("#search")
        page.type("회의 자")
        page.click_when_there("[data-found=note] .hit")
        page.wait_for("document.querySelector('#message h1')?.innerText == '회의 자료'")
        page.run("document.querySelector('#search').select()")
        page.type("회의실에서")
        page.click_when_there("[data-found=chat] .hit")
        page.wait_for("document.querySelector('#chats .found')?.innerText.includes('회의실에서')")
        page.wait_for("document.querySelector('[data-found=chat] .more') != null")
        page.run("(more => { more.click(); more.click(); })(document.querySelector('[data-found=chat] .more'))")
        page.wait_for("document.querySelectorAll('[data-found=chat] .hit').length >= 23")
        page.answer("search.query", requestId="1", query="회의실에서")  # whatever was asked before is answered by now
        self.assertEqual(page.run("document.querySelectorAll('[data-found=chat] .hit').length"), 23)

        page.command("Input.dispatchKeyEvent", type="keyDown", key="k", modifiers=2)
        page.type("고객 지")
        page.wait_for("document.querySelector('#palette .line') != null")
        page.press("Enter")
        page.wait_for("document.querySelector('#room-name').innerText.includes('고객 지원')")
