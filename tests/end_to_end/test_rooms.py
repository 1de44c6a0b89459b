import threading
import time

from fixture import EndToEndTest
from trial.colleagues import mention
from trial.notes import list_receivers
from trial.rest import RestError
from trial.web import Answer


class Rooms(EndToEndTest):
    """As people use them on the page."""

    def setUp(self):
        super().setUp()
        self.page = self.keep(self.start_messenger().page())
        self.page.sign_in("hana")
        self.page.wait_for_view("main")

    def write(self, text):
        self.page.click("#chat-text")
        self.page.type(text)
        self.page.click("#composer button:last-child")

    def wait_for_answer(self):
        self.page.wait_for("document.querySelector('#chats').lastElementChild?.matches('.theirs')")

    def open_room(self, code):
        self.page.click_when_there(f"#rooms [data-channel-code={code}]")
        self.page.wait_for("document.querySelector('#chats .chat') != null && document.activeElement.id == 'chat-text'")

    def choose_colleague(self, user_id):
        self.page.wait_for("!document.querySelector('#search').disabled")
        self.page.run("document.querySelector('#search').select()")
        self.page.type(self.organisation.people.by_id[user_id].name)
        self.page.click_when_there(f"#search-results [data-user-id={user_id}]")

    def test_shows_more_of_a_long_history_while_one_scrolls_up(self):
        room = self.organisation.rooms.by_code["r1"]
        self.page.click_when_there("#rooms [data-channel-code=r1]")
        self.page.wait_for("document.querySelector('#chats .chat') != null")
        self.page.wait_for(f"""(document.querySelector('#room-chats').scrollTop = 0,
                                document.querySelectorAll('#chats .chat').length == {len(room.chats)})""")
        shown = self.page.run("[...document.querySelectorAll('#chats .chat')].map(({ dataset }) => dataset.chatCode)")
        self.assertEqual(shown, [chat["chatCode"] for chat in room.chats])

        self.organisation.rooms.send(room, "u2", "여기 아래예요")
        self.page.wait_for("!document.querySelector('#news-below').hidden")
        self.page.click("#news-below")
        self.page.wait_for("document.querySelector('#news-below').hidden")
        self.assertLess(self.page.run("document.querySelector('#chats').lastElementChild.getBoundingClientRect().top"),
                        self.page.run("innerHeight"))

    def test_shows_what_happens_to_its_first_message_and_behind_it(self):
        rooms, kel = self.organisation.rooms, self.organisation.kel
        room = rooms.make("u2", "GROUP", "소풍 준비", ["u1", "u2"])
        first = rooms.send(room, "u2", "어디로 갈까요?")
        self.open_room(room.code)
        self.organisation.chat_changes.edit(room, first, "u2", "언제 갈까요?")
        self.page.wait_for("document.querySelector('#chats').innerText.includes('언제 갈까요?')")

        kel.stop()
        self.page.wait_for("document.querySelector('#connection').dataset.state == 'down'")
        rooms.send(room, "u2", "토요일?")
        kel.start()
        self.page.wait_for("document.querySelector('#chats').innerText.includes('토요일?')")

    def test_shows_a_new_message_to_its_end_though_it_grows(self):
        """By the preview of its link, which is known from the message before."""
        page = f'<title>Wiki</title><meta property="og:description" content="{"text " * 100}">'
        self.organisation.web.serve("/wiki", lambda _: Answer(200, page.encode(), "text/html"))
        room, link = self.organisation.rooms.by_code["r1"], self.organisation.addresses["rest"] + "/wiki"
        self.open_room("r1")
        self.organisation.rooms.send(room, "u2", link)
        self.page.wait_for("document.querySelector('#chats .preview') != null")
        self.open_room("r2")
        self.organisation.rooms.send(room, "u2", f"새 소식: {link}")
        self.page.wait_for("document.querySelector('#rooms').firstElementChild.innerText.includes('새 소식')")
        self.open_room("r1")
        bottom = "document.querySelector('#chats .chat:last-child .preview')?.getBoundingClientRect().bottom"
        self.page.wait_for(f"{bottom} < innerHeight")

    def test_keeps_what_one_writes_in_its_own_room(self):
        is_elsewhere = threading.Event()

        def refuse(*_):
            is_elsewhere.wait(60)
            raise RestError(200, 5, "지금은 보낼 수 없습니다.")
        self.organisation.rest.serve("/api/comm/sendchat", refuse)
        self.open_room("r1")
        self.write("못 보낸 글")
        self.write("그다음 글")
        self.page.type("쓰다 만 글")
        self.open_room("r2")
        self.assertEqual(self.page.run("document.activeElement.value"), "")
        is_elsewhere.set()
        self.page.wait_for("document.querySelector('#send-error').innerText.includes('다른 대화')")
        self.assertEqual(self.page.run("document.activeElement.value"), "")
        self.open_room("r1")
        self.page.type(" 계속")
        self.assertEqual(self.page.run("document.activeElement.value"), "못 보낸 글\n그다음 글\n쓰다 만 글 계속")

        is_elsewhere.clear()
        self.page.press("Enter")
        self.page.click("#sign-out")
        self.page.sign_in("duri")
        self.page.wait_for_view("main")
        is_elsewhere.set()
        self.open_room("r1")
        self.assertEqual(self.page.run("document.activeElement.value"), "")

    def test_opens_the_room_that_is_pressed_though_the_list_changes_meanwhile(self):
        self.open_room("r1")
        with self.page.pressed("#rooms [data-channel-code=r3]"):
            self.organisation.rooms.send(self.organisation.rooms.by_code["r4"], "u2", "새 소식")
            time.sleep(1.5)  # the page asks for the list once a second
        self.page.wait_for("document.querySelector('#rooms [aria-current]')?.dataset.channelCode == 'r3'")
        self.page.wait_for("document.querySelector('#rooms').firstElementChild.innerText.includes('새 소식')")

    def test_a_note_a_notification_and_a_mention_open_though_their_lists_change_while_they_are_pressed(self):
        organisation = self.organisation
        room = organisation.rooms.by_code["r1"]

        def mention_her(text):
            organisation.rooms.send(room, "u2", text, additional=mention("u1"))

        mention_her("@김하나 먼저")
        for tab, send, opened in (
                ("messages", lambda: organisation.notes.send("u2", "새 쪽지", "<p>1층</p>", list_receivers(["u1"])),
                 "document.querySelector('#message-lines [aria-current]')"),
                ("notifications", lambda: organisation.notifications.send("u1", "새 알림"),
                 "document.querySelector('#notification-lines [aria-expanded=true]')"),
                ("mentions", lambda: mention_her("@김하나 새 소식"), "document.querySelector('#chats .found')")):
            with self.subTest(tab):
                self.page.click(f"#{tab}-tab")
                lines = f"#{tab.removesuffix('s')}-lines"
                self.page.wait_for(f"document.querySelector('{lines} .line') != null")
                count = self.page.run(f"document.querySelectorAll('{lines} .line').length")
                with self.page.pressed(f"{lines} .line"):
                    send()
                    time.sleep(1)
                self.page.wait_for(f"{opened} != null")
                self.page.wait_for(f"document.querySelectorAll('{lines} .line').length == {count + 1}")

    def test_begins_to_talk_with_a_colleague(self):
        self.choose_colleague("u3")
        self.page.click_when_there("#talk")
        self.page.wait_for("document.querySelector('#room-name').innerText == '박세나'")
        self.write("안녕하세요!")
        self.wait_for_answer()
        self.page.wait_for("document.querySelector('#rooms').firstElementChild.innerText.includes('박세나')")
        self.page.wait_for("document.querySelector('#remote-control').offsetParent != null")

    def test_makes_a_room_with_several_colleagues(self):
        self.page.wait_for("document.querySelector('#rooms .room') != null")
        self.page.click("#start-room")
        self.choose_colleague("u2")
        self.choose_colleague("u4")
        self.page.wait_for("document.querySelectorAll('#chosen .chip').length == 2")
        self.page.click("#new-room-name")
        self.page.type("소풍 준비")
        self.page.click("#create-room")
        self.page.wait_for("document.querySelector('#room-name').innerText == '소풍 준비'")
        self.write("어디로 갈까요?")
        self.wait_for_answer()
        room = list(self.organisation.rooms.by_code.values())[-1]
        self.assertEqual((room.name, sorted(room.members)), ("소풍 준비", ["u1", "u2", "u4"]))

    def choose_in_room_menu(self, action):
        self.page.click("#room-menu summary")
        self.page.click_when_there(f"#room-menu[open] {action}")

    def test_invites_to_a_room_and_names_pins_mutes_and_leaves_it(self):
        room = self.organisation.rooms.by_code["r4"]
        self.page.click_when_there("#rooms [data-channel-code=r4]")
        self.page.wait_for("document.querySelector('#room-name').innerText != ''")
        newcomer = next(user_id for user_id in self.organisation.people.by_id if user_id not in room.members)
        count = len(room.members)
        self.choose_in_room_menu("#invite")
        self.choose_colleague(newcomer)
        self.page.wait_for("document.querySelector('#chosen .chip') != null")
        self.page.click("#create-room")
        self.page.wait_for(f"document.querySelector('#room-members').innerText == '{count + 1}'")
        self.assertIn(newcomer, room.members)

        self.choose_in_room_menu("#rename-room")
        self.page.type("새 이름")
        self.page.click("#dialog .main")
        self.page.wait_for("document.querySelector('#room-name').innerText == '새 이름'")
        self.assertEqual(room.name, "새 이름")
        self.page.click("#rooms-tab")
        self.choose_in_room_menu("#pin-room")
        self.page.wait_for("document.querySelector('#rooms').firstElementChild.matches('.pinned[data-channel-code=r4]')")
        self.choose_in_room_menu("#mute-room")
        self.page.wait_for("document.querySelector('#rooms').firstElementChild.matches('.muted')")
        self.choose_in_room_menu("#leave-room")
        self.page.click("#dialog .main")
        self.page.wait_for("document.querySelector('#rooms [data-channel-code=r4]') == null")
        self.assertNotIn("u1", room.members)

    def enter_conference(self, action, name, password):
        self.page.click("#start-room")
        self.page.click(action)
        for text, field in ((name, "#dialog input"), (password, "#dialog [type=password]")):
            self.page.click(field)
            self.page.type(text)
        self.page.click("#dialog .main")

    def test_makes_a_conference_and_joins_one(self):
        rooms = self.organisation.rooms
        self.page.wait_for("document.querySelector('#rooms .room') != null")
        self.enter_conference("#create-conference", "설명회", "열려라")
        self.page.wait_for("document.querySelector('#room-name').innerText == '설명회'")
        made = list(rooms.by_code.values())[-1]
        self.assertEqual((made.kind, made.additional["password"]), ("CONFERENCE", "열려라"))

        other = rooms.make("u2", "CONFERENCE", "토론회", ["u2"], {"password": "참깨"})
        self.enter_conference("#join-conference", other.code, "깨")
        self.page.wait_for("document.querySelector('#dialog p').innerText.includes('비밀번호')")
        self.page.run("document.querySelector('#dialog [type=password]').select()")
        self.page.type("참깨")
        self.page.click("#dialog .main")
        self.page.wait_for("document.querySelector('#room-name').innerText == '토론회'")
        self.write("안녕하세요!")
        self.wait_for_answer()
