import os
import random

import processes
from fixture import EndToEndTest
from installation import Installation

CHATS = 300


class Stores(EndToEndTest):
    organisation_options = {"rooms": 5, "chats": CHATS}

    def stores(self, pattern="*.db"):
        return sorted(self.installation.home.glob(f".config/**/{pattern}"))

    def damage(self, name, place):
        """Overwrites 64 bytes of the account's store, `place` between its beginning (0) and its end (1)."""
        [path] = self.stores(f"users/*/{name}")
        with path.open("r+b") as file:
            file.seek(int(place * (path.stat().st_size - 64)))
            file.write(os.urandom(64))

    def start_and_sign_in(self, messenger):
        page = self.keep(messenger.page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        return page, page.ask("login", userId="hana", password="trial")

    def has_everything(self, page):
        """All messages of all rooms, in order, and the people."""
        def chats(code):
            listed = page.ask("getChatList", channelCode=code, limit=2 * CHATS)[1].get("chats", [])
            return [chat["chatCode"] for chat in reversed(listed)]

        rooms = self.organisation.rooms.by_code
        return ({room["channelCode"] for room in page.ask("getChannelList")[1].get("channels", [])} == set(rooms)
                and all(chats(code) == [chat["chatCode"] for chat in room.chats] for code, room in rooms.items())
                and len(page.ask("searchUsers", keyword="0000-3000")[1].get("users", [])) == 1)

    def wait_for_everything(self, page):
        processes.wait_until(lambda: self.has_everything(page), "all rooms, messages and people are there", 60)

    def use_until_damage_shows(self, messenger):
        """Unless the day goes by without a trace of it."""
        page, (outcome, _) = self.start_and_sign_in(messenger)
        self.assertEqual(outcome, "Resolve")
        for room in self.organisation.rooms.by_code.values():
            self.organisation.rooms.send(room, "u2", "새 메시지")
        processes.wait_until(lambda: self.has_everything(page) or self.stores("*.db-damage"),
                             "everything is there, or the damage is noticed", 60)
        return page

    def test_damaged_files_are_whole_again_after_one_restart(self):
        with self.start_messenger() as messenger:
            self.wait_for_everything(self.start_and_sign_in(messenger)[0])
        chance = random.Random(1)
        for name in ("chats.db", "org.db", "chats.db", "setting.db"):
            place = chance.random()
            with self.subTest(name, place=place):
                self.damage(name, place)
                with self.start_messenger() as messenger:
                    self.use_until_damage_shows(messenger)
                with self.start_messenger() as messenger:
                    self.wait_for_everything(self.start_and_sign_in(messenger)[0])

    def test_new_messages_are_there_without_a_restart_though_a_page_of_the_chats_is_destroyed(self):
        with self.start_messenger() as messenger:
            self.wait_for_everything(self.start_and_sign_in(messenger)[0])
        self.damage("chats.db", 0.5)
        page = self.use_until_damage_shows(self.start_messenger())
        self.wait_for_everything(page)
        self.assertTrue(self.stores("chats.db_bak*"))

    def test_signing_in_says_that_the_stores_key_is_missing_and_nothing_is_lost(self):
        with self.start_messenger() as messenger:
            self.wait_for_everything(self.start_and_sign_in(messenger)[0])
        files = {path: path.stat().st_ino for path in self.stores()}

        build = os.environ["MORVANE_BUILD"]
        self.installation = Installation(self.folder, build, self.organisation, store_key="")
        with self.start_messenger() as messenger:
            _, (outcome, error) = self.start_and_sign_in(messenger)
            self.assertEqual(outcome, "Reject")
            self.assertIn("데이터베이스 키가 설정에 없습니다", error["errorMessage"])

        self.installation = Installation(self.folder, build, self.organisation)
        self.wait_for_everything(self.start_and_sign_in(self.start_messenger())[0])
        self.assertEqual({path: path.stat().st_ino for path in self.stores()}, files)
