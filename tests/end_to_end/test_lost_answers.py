import processes
from fixture import EndToEndTest

ROOM = "r2"  # that of the first two people
REQUESTS = "sendchat", "modchat", "deletechat", "makechannel"


class LostAnswers(EndToEndTest):
    """The server does what it is asked and tells everybody else, but a gateway has given up waiting for it."""

    def test_the_user_sees_what_he_did_as_everybody_else_does(self):
        page = self.keep(self.start_messenger().page())
        page.sign_in("hana")
        page.wait_for_view("main")
        page.click_when_there(f"#rooms [data-channel-code={ROOM}]")
        processes.wait_until(
            lambda: "channelReady" in page.answer("getSyncStatus")["completed"], "the rooms are there", 60)

        room = self.organisation.rooms.by_code[ROOM]
        edited, deleted = [{key: chat[key] for key in ("channelCode", "chatCode")}
                           for chat in room.chats if chat["sendUserId"] == "u1"][-2:]
        self.organisation.faults = {"rest": {f"/api/comm/{request}": "lost answer" for request in REQUESTS}}
        for action, details in {"sendChat": {"channelCode": ROOM, "contents": "내 메시지"},
                                "modChat": edited | {"contents": "고친 글"},
                                "deleteChat": deleted,
                                "createGroupChatRoom": {"channelName": "새 방", "userIds": ["u2", "u4"]}}.items():
            self.assertEqual(page.ask(action, **details)[0], "Reject")

        page.wait_for(f"""
            [...document.querySelectorAll('#chats .text')].filter((text) => text.innerText == '내 메시지').length == 1 &&
            document.querySelector('{select(edited)} .text').innerText == '고친 글' &&
            document.querySelector('{select(deleted)} .deleted') != null &&
            [...document.querySelectorAll('#rooms .room')].filter((room) => room.innerText.includes('새 방')).length == 1
        """, patience=10)


def select(chat):
    return f'#chats [data-chat-code="{chat["chatCode"]}"]'
