import os

from fixture import EndToEndTest
from installation import Installation


class Chat(EndToEndTest):
    def sign_in(self, login_id):
        folder = self.folder / login_id
        folder.mkdir()
        messenger = Installation(folder, os.environ["MORVANE_BUILD"], self.organisation).start()
        self.addCleanup(self.assert_ends_well, messenger)
        page = self.keep(messenger.page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        page.run("""window.chats = []; addEventListener('message', ({ data }) => {
            if (data.command == 'SendChatEvent') chats.push(data.data.contents);
        })""")
        self.assertEqual(page.ask("login", userId=login_id, password="trial")[0], "Resolve")
        return page

    def test_a_message_shows_on_both_screens(self):
        hana, duri = self.sign_in("hana"), self.sign_in("duri")
        for sender, contents in ((hana, "안녕 두리"), (duri, "안녕 하나"), (hana, "점심?")):
            outcome, answer = sender.ask("sendChat", channelCode="r1", contents=contents)
            self.assertEqual((outcome, answer["errorCode"]), ("Resolve", 0))
            for page in (hana, duri):
                page.wait_for(f"chats.at(-1) == '{contents}'")
        for page in (hana, duri):
            self.assertEqual(page.run("chats"), ["안녕 두리", "안녕 하나", "점심?"])
            self.assertEqual(page.ask("readChat", channelCode="r1"), ["Resolve", {"channelCode": "r1"}])
