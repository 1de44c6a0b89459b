import processes
from fixture import EndToEndTest

ROOMS, CHATS = 500, 20


class FirstSynchronisation:
    organisation_options = {"rooms": ROOMS, "chats": CHATS}

    def kill_after(self, path, count):
        """Signs in, and kills the messenger as soon as it has asked for this so many times."""
        self.organisation.heard.clear()
        messenger = self.start_messenger()
        page = self.keep(messenger.page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        page.ask("login", userId="hana", password="trial")
        processes.wait_until(lambda: list(self.organisation.heard).count(f"POST {path}") >= count, f"{count} {path}", 60)
        messenger.kill()

    def assert_has_everything(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        listed = {room["channelCode"] for room in page.answer("getChannelList")["channels"]}
        self.assertEqual(listed, set(self.organisation.rooms.by_code))
        for room in self.organisation.rooms.by_code.values():
            chats = page.answer("getChatList", channelCode=room.code, limit=2 * CHATS)["chats"]
            self.assertEqual([chat["chatCode"] for chat in reversed(chats)], [chat["chatCode"] for chat in room.chats])


class FirstSynchronisationTheOrdinaryWay(FirstSynchronisation, EndToEndTest):
    def test_a_messenger_killed_meanwhile_has_everything_after_the_next_start(self):
        self.kill_after("/api/comm/syncchannel", 2)
        self.kill_after("/api/comm/syncchat", 5)
        self.assert_has_everything()


class FirstSynchronisationWithNumberedChanges(FirstSynchronisation, EndToEndTest):
    organisation_options = FirstSynchronisation.organisation_options | {"numbered": True}

    def test_a_messenger_killed_meanwhile_has_everything_after_the_next_start(self):
        self.kill_after("/api/comm/syncseq/snapshot", 2)
        self.kill_after("/api/comm/syncseq/snapshot", ROOMS // 2)
        self.assert_has_everything()
