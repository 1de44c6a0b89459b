import contextlib
import os

import processes
from fixture import EndToEndTest
from installation import Installation

ROOM = "r2"  # that of the first two people


class ChatChanges(EndToEndTest):
    """What people do with the messages of a room, on their pages."""

    def setUp(self):
        super().setUp()
        self.room = self.organisation.rooms.by_code[ROOM]

    def open_room(self, login_id, installation=None):
        messenger = self.start_messenger(installation=installation)
        page = self.keep(messenger.page())
        page.sign_in(login_id)
        page.wait_for_view("main")
        page.click_when_there(f"#rooms [data-channel-code={ROOM}]")
        page.wait_for("document.querySelector('#chats .chat') != null")
        return messenger, page

    def open_menu(self, page, chat):
        """By a second click where a chat that came just then has moved this one away from under the first."""
        def opens():
            page.click(f"{select(chat)} .open-menu")
            with contextlib.suppress(TimeoutError):
                return page.wait_for("document.querySelector('#chat-menu').open", patience=2)
        processes.wait_until(opens, "the menu is open")

    def choose(self, page, chat, action):
        self.open_menu(page, chat)
        page.click(f"#chat-menu .{action}")

    def test_appear_on_the_other_screen_and_stand_after_a_restart(self):
        other = Installation(self.folder / "duri", os.environ["MORVANE_BUILD"], self.organisation)
        (messenger, hana), (_, duri) = self.open_room("hana"), self.open_room("duri", other)
        first = self.room.chats[-3]
        edited, mine = [chat for chat in self.room.chats if chat["sendUserId"] == "u1" and chat != first][-2:]

        self.open_menu(hana, first)
        hana.click("#chat-menu .quick button")
        duri.wait_for(f"document.querySelector('{select(first)} .reactions').innerText == '👍 1'")
        duri.click(f"{select(first)} .reactions button")
        hana.wait_for(f"document.querySelector('{select(first)} .reactions').innerText == '👍 2'")
        self.choose(hana, first, "ask-for-vote")
        duri.click_when_there("#chats .vote button")
        self.choose(duri, first, "pin")
        hana.wait_for("document.querySelector('#pins button') != null")
        self.choose(hana, edited, "edit")
        hana.wait_for("document.activeElement.isContentEditable")
        hana.run("document.execCommand('selectAll')")
        hana.run("document.activeElement.dispatchEvent(new FocusEvent('blur'))")  # as when another window is in front
        begin = hana.run("(({ x, y }) => [x + 5, y + 5])(document.activeElement.getClientRects()[0])")
        hana.click_at(begin, button="right")
        hana.click_when_there("#field-menu .paste")  # there is nothing, and all stays selected
        hana.type("고친 글")
        hana.press("Enter")
        self.choose(hana, mine, "delete")
        hana.click("#dialog .main")

        def check(page):
            vote = select(self.room.chats[-1])
            page.wait_for(f"document.querySelector('{select(first)} .reactions').innerText == '👍 2'")
            page.wait_for(f"document.querySelector('{vote} .vote').innerText.includes('1명 참여')")
            page.wait_for(f"document.querySelector('#pins').innerText == {first['contents']!r}")
            page.wait_for(f"document.querySelector('{select(edited)} .text').innerText == '고친 글'")
            page.wait_for(f"document.querySelector('{select(mine)} .deleted') != null")

        check(hana)
        check(duri)
        self.assertEqual(messenger.stop(), 0)
        self.organisation.faults = {"rest": {"/api/comm/sync": 503}}
        check(self.open_room("hana")[1])

    def test_an_answer_shows_what_it_answers_and_leads_there(self):
        asked = next(chat for chat in reversed(self.room.chats) if chat["sendUserId"] == "u2" and "additional" not in chat)
        asked["contents"] = "<점검표> 어디 있죠?"
        broken = self.room.chats[-2]
        broken["contents"] = "<div data-quote-id="
        _, page = self.open_room("hana")
        page.wait_for(f"document.querySelector('{select(broken)} .words').innerText == {broken['contents']!r}")
        page.click(f"{select(asked)} .text", button="right")
        page.click("#chat-menu .answer")
        page.type("여기요: https://wiki.example/점검표.")
        page.press("Enter")
        page.wait_for("document.querySelector('#chats .mine .quote + .words a')?.innerText == 'https://wiki.example/점검표'")
        answer = next(chat["contents"] for chat in reversed(self.room.chats) if chat["sendUserId"] == "u1")
        self.assertEqual(answer, f'<div data-quote-id="{asked["chatCode"]}" data-quote-user="u2">'
                                 "<div>&lt;점검표&gt; 어디 있죠?</div><div></div></div><p>여기요: https://wiki.example/점검표.</p>")
        page.click("#chats .mine .quote")
        page.wait_for(f"document.querySelector('{select(asked)}.found') != null")

        words = f"document.querySelector('{select(asked)} .words').firstChild"
        page.run(f"getSelection().setBaseAndExtent({words}, 0, {words}, 11)")
        page.click(f"{select(asked)} .text", button="right")
        page.click("#chat-menu .copy")
        page.click("#chat-text", button="right")
        page.click("#field-menu .paste")
        page.wait_for("document.querySelector('#chat-text').value == '<점검표> 어디 있죠'")

    def test_a_text_with_signs_of_html_is_whole_wherever_it_shows(self):
        self.organisation.rooms.chat_listeners.clear()  # nobody answers
        _, page = self.open_room("hana")

        def check(text):
            line = text.replace("\n", " ")
            page.wait_for(f"[...document.querySelectorAll('#chats .mine .words')].at(-1).innerText == {text!r}")
            page.wait_for(f"document.querySelector('#rooms [data-channel-code={ROOM}] .role').textContent == {text!r}")
            processes.wait_until(lambda: self.find(page, "그리고") == [line], "the search shows all of it")

        page.click("#chat-text")
        page.type("a<b, 7>2 그리고 R&D\n둘째 줄")
        page.press("Enter")
        check("a<b, 7>2 그리고 R&D\n둘째 줄")
        self.choose(page, self.room.chats[-1], "edit")
        page.wait_for("document.activeElement.isContentEditable")
        page.run("document.execCommand('selectAll')")
        page.type("그리고 <br> 뒤")
        page.press("Enter")
        check("그리고 <br> 뒤")

    def find(self, page, query):
        """The texts of the chats found."""
        answer = page.answer("search.query", requestId="1", query=query, types=["chat"])
        return [item["snippet"] for item in answer["items"]]

    def test_a_search_by_initial_consonants_leads_to_an_old_message(self):
        old = self.organisation.rooms.by_code[ROOM].chats[0]
        old["contents"] = "<b>창립</b> 기념일 축하합니다"
        _, page = self.open_room("hana")
        page.wait_for(f"document.querySelector('{select(old)}') == null")
        page.click("#search-room")
        page.type("ㅊㄹ ㄱㄴㅇ")
        page.click_when_there(f'#room-search [data-chat-code="{old["chatCode"]}"]')
        page.wait_for(f"document.querySelector('{select(old)}.found') != null")
        self.assertEqual(page.run("document.querySelectorAll('#room-search .hit').length"), 1)


class WhileAway:
    """Colleagues change chats while the program isn't there."""

    def test_nothing_that_colleagues_do_is_missed(self):
        room, changes = self.organisation.rooms.by_code[ROOM], self.organisation.chat_changes
        vote = self.organisation.rooms.send(
            room, "u2", "📊 점심?", additional={"vote": {"options": ["김밥", "국수"], "votes": {}}})
        theirs = [chat for chat in room.chats if chat["sendUserId"] == "u2"]
        messenger = self.start_messenger()
        self.sign_in_and_catch_up(messenger)
        self.assertEqual(messenger.stop(), 0)

        changes.react(room, theirs[-2], "u2", "👍")
        changes.vote(room, vote, "u2", 1)
        changes.close_vote(room, vote, "u2")
        changes.pin(room, theirs[-2], "u2", theirs[-2]["contents"])
        changes.delete(room, theirs[-3], "u2")

        page = self.sign_in_and_catch_up(self.start_messenger())
        chats = {chat["chatCode"]: chat for chat in page.answer("getChatList", channelCode=ROOM)["chats"]}
        self.assertEqual(chats[theirs[-2]["chatCode"]]["additional"], {"reactions": {"👍": ["u2"]}})
        self.assertEqual(chats[vote["chatCode"]]["additional"]["vote"],
                         {"options": ["김밥", "국수"], "votes": {"1": ["u2"]}, "closed": True})
        self.assertEqual(chats[theirs[-3]["chatCode"]]["state"], -1)
        pins = page.answer("getChannel", channelCode=ROOM)["additional"]["pinnedMessages"]
        self.assertEqual([pin["chatCode"] for pin in pins], [theirs[-2]["chatCode"]])

    def test_what_the_user_has_deleted_on_this_pc_alone_stays_away(self):
        rooms, room = self.organisation.rooms, self.organisation.rooms.by_code[ROOM]
        messenger = self.start_messenger()
        page = self.sign_in_and_catch_up(messenger)

        def receive(contents):
            """The server sends it together with whatever it would send again."""
            chat = rooms.send(room, "u2", contents)
            processes.wait_until(lambda: chat["chatCode"] in self.list_chats(page), f"{contents!r} arrives")
            return chat["chatCode"]

        deleted = receive("잘못 보낸 글")
        page.answer("deleteChatLocal", channelCode=ROOM, chatCode=deleted)
        self.organisation.kel.stop()
        processes.wait_until(lambda: page.run("document.querySelector('#connection').dataset.state == 'down'"), "no line")
        self.organisation.kel.start()
        receive("다시 연결된 뒤의 글")
        self.assertNotIn(deleted, self.list_chats(page))

        self.assertEqual(messenger.stop(), 0)
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.assertNotIn(deleted, self.list_chats(page))
        self.assertTrue(page.answer("repairSync", domains=["chat"])["domains"]["chat"])
        self.assertNotIn(deleted, self.list_chats(page))

    def list_chats(self, page):
        return [chat["chatCode"] for chat in page.answer("getChatList", channelCode=ROOM)["chats"]]


class WhileAwayTheOrdinaryWay(WhileAway, EndToEndTest):
    pass


class WhileAwayWithNumberedChanges(WhileAway, EndToEndTest):
    organisation_options = {"numbered": True}


def select(chat):
    return f'#chats [data-chat-code="{chat["chatCode"]}"]'
