import json
import time

from fixture import EndToEndTest
from processes import wait_until

# Whatever gives pages something to read, asked for the first room and a colleague.
READING = [
    "getOrgList", "getOrgSubList", "searchUsers", "openUserDetail", "syncBuddy", "getChannelList", "syncChannel",
    "openChannel", "getChannel", "findChannelByMembers", "getChannelSummaries", "getChatList", "peekChatList",
    "getChatAround", "getChatEntryWindow", "getChatWindowBefore", "getChatWindowAfter", "createChatRoom",
    "createGroupChatRoom", "sendChat", "readChat", "removeChannelMember", "removeChannel", "getSyncStatus", "fullSync"]


class SignIn(EndToEndTest):
    def setUp(self):
        super().setUp()
        self.page = self.keep(self.start_messenger().page())

    def sign_in(self, login_id):
        self.page.sign_in(login_id)
        self.page.wait_for_view("main")

    def is_in_list(self, user_id):
        return self.page.run(f"Boolean(document.querySelector('#buddies [data-user-id={user_id}]'))")

    def note_who_asks(self):
        """The user ids in whose names the program asks the servers from now on."""
        people, askers = self.organisation.people, []
        find_owner = people.owner_of

        def note(access_token):
            person = find_owner(access_token)
            askers.append(person and person.user_id)
            return person
        people.owner_of = note
        return askers

    def test_keeps_nothing_of_a_wrong_password(self):
        self.page.sign_in("hana", password="guess")
        self.page.wait_for("document.querySelector('#sign-in-error').innerText.includes('비밀번호')")
        self.assertNotIn("HI u1", self.organisation.heard)
        credential = self.page.ask("GetCredential")[1]
        self.assertEqual((credential["userId"], credential["autoLogin"]), ("", False))
        folder = self.installation.home / ".config/MorvaneTalk"
        self.assertEqual([file for file in folder.rglob("*") if file.is_file() and b"guess" in file.read_bytes()], [])
        self.assertEqual([file.parent for file in folder.rglob("org.db")], [])

    def read_everything(self):
        """The answers to all reading requests, as one text."""
        room = self.organisation.rooms.by_code["r1"]
        chat_code = room.chats[-3]["chatCode"]
        details = {"channelCode": room.code, "chatCode": chat_code, "beforeChatCode": chat_code, "deptId": "d2",
                   "afterChatCode": chat_code, "userId": "u2", "keyword": "두리", "members": ["u2"]}
        return self.page.run(f"""(async () => {{
            const answers = [];
            for (const action of {json.dumps(READING)}) {{
                for (const outcome of ['Resolve', 'Reject'])
                    window[`_read-${{action}}${{outcome}}`] = (answer) => answers.push({{ action, outcome, answer }});
                WindowsBridge.postMessage(JSON.stringify(
                    {{ ...{json.dumps(details)}, action, _callbackId: `read-${{action}}` }}));
            }}
            await new Promise((next) => setTimeout(next, 2000));
            return JSON.stringify(answers);
        }})()""")

    def find_secrets(self, text):
        room = self.organisation.rooms.by_code["r1"]
        secrets = {"a room": room.name, "a chat": room.chats[-4]["contents"], "a name": "이두리"}
        return [kind for kind, secret in secrets.items() if secret in text]

    def test_gives_nobody_a_room_a_chat_or_a_name_who_is_not_signed_in(self):
        self.sign_in("hana")
        wait_until(lambda: len(self.find_secrets(self.read_everything())) == 3, "there is something to read", 60)
        self.page.click("#sign-out")
        self.page.wait_for_view("sign-in")
        self.assertEqual(self.find_secrets(self.read_everything()), [])

        for path, password in {"/api/auth/login": "guess", "/api/auth/syncconfig": "trial"}.items():
            self.organisation.faults = {"rest": {path: "page 200"}}
            self.assertEqual(self.page.ask("login", userId="hana", password=password)[0], "Reject")
            self.assertEqual(self.find_secrets(self.read_everything()), [])

    def test_stays_out_after_a_sign_out_during_a_reconnect(self):
        self.sign_in("hana")
        self.organisation.kel.stop()
        self.page.wait_for("document.querySelector('#connection').dataset.state == 'down'")
        self.page.click("#sign-out")
        self.page.wait_for_view("sign-in")
        self.organisation.heard.clear()
        self.organisation.kel.start()
        time.sleep(4)  # the first attempt comes after three seconds at the latest
        signs_in = [request for request in self.organisation.heard if request.startswith("HI") or "/auth/" in request]
        self.assertEqual(signs_in, [])

    def test_shows_the_next_account_nothing_of_the_first(self):
        self.sign_in("hana")
        self.page.click("#people-tab")
        self.page.click_when_there("#buddies [data-user-id=u2]")
        self.page.wait_for("document.querySelector('#profile').innerText.includes('이두리')")
        self.page.click("#sign-out")
        self.page.wait_for_view("sign-in")

        askers = self.note_who_asks()
        self.sign_in("duri")
        wait_until(lambda: self.is_in_list("u1"), "the new account's colleagues")
        self.assertFalse(self.is_in_list("u2"))
        self.assertIn("이두리", self.page.run("document.querySelector('#me').innerText"))
        self.assertTrue(self.page.run("document.querySelector('#profile').hidden"))
        self.assertEqual(set(askers), {"u2"})

    def test_gets_a_new_token_without_anybody_noticing(self):
        self.sign_in("hana")
        self.page.run("events = []; addEventListener('message', ({ data }) => events.push(data.event))")
        self.organisation.people.expire_access_tokens()
        self.organisation.heard.clear()
        for _ in range(2):
            answer = self.page.ask("openUserDetail", userId="nobody")  # only the server can tell
            self.assertEqual(answer[1]["errorMessage"], "There is no such person")
        self.assertEqual(self.organisation.heard.count("POST /api/auth/refresh"), 1)
        signs = {"kelDisconnected", "kelConnected", "forceLogout", "syncStart"}
        self.assertEqual(signs.intersection(self.page.run("events")), set())
