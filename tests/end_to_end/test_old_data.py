import os

import processes
from fixture import EndToEndTest
from trial.chat_changes import DELETED

ROOMS, CHATS, PAGE = 3, 400, 4096


class OldData(EndToEndTest):
    organisation_options = {"people": 20, "rooms": ROOMS, "chats": CHATS}

    def read_chats(self, page, room):
        """By their codes."""
        chats = page.answer("getChatList", channelCode=room.code, limit=2 * CHATS)["chats"]
        return {chat["chatCode"]: chat for chat in chats}

    def test_history_comes_back_that_only_a_damaged_store_has(self):
        with self.start_messenger() as messenger:
            page = self.sign_in_and_catch_up(messenger)
            rooms = self.organisation.rooms
            known = {room.code: set(self.read_chats(page, room)) for room in rooms.by_code.values()}

        [store] = self.installation.home.glob(".config/**/users/*/chats.db")
        with store.open("r+b") as file:
            file.seek(store.stat().st_size // PAGE // 2 * PAGE)
            file.write(os.urandom(PAGE))
        store.with_name("chats.db-damage").touch()  # as left by whoever has read the page
        room = next(iter(rooms.by_code.values()))
        deleted = room.chats[0]
        del rooms.chat_events[:len(rooms.chat_events) // 2]
        rooms.tell_of_change(room, deleted, None, DELETED, kind="DEL")

        page = self.sign_in_and_catch_up(self.start_messenger())
        processes.wait_until(lambda: list(store.parent.glob("merged/chats.db_bak")), "the old store is read", 60)
        present = {room.code: self.read_chats(page, room) for room in rooms.by_code.values()}
        lost = sum(len(codes - set(present[code])) for code, codes in known.items())
        self.assertLess(lost, 40, "more than a page holds")
        self.assertNotEqual(present[room.code].get(deleted["chatCode"], {}).get("contents"), deleted["contents"])

    def test_running_program_takes_over_the_data_of_an_earlier_one(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        room = next(iter(self.organisation.rooms.by_code.values()))
        date = room.chats[-1]["sendDate"] + 1
        [common] = self.installation.home.glob(".config/**/common.db")
        folder = common.with_name("prevData")
        folder.mkdir()
        (folder / "u1.sql").write_text(f"chat\tformer\t{room.code}\tu2\t{date}\t0\t1\t\t지난 메시지\n"
                                       f"channels\t0\tu1,u2\tolder\t옛 방\t\t0\t{date}\tGROUP\t\n", encoding="utf-8")
        self.assertEqual(self.start_messenger("--import-prev-data").process.wait(processes.be_patient(10)), 0)
        processes.wait_until(lambda: "former" in self.read_chats(page, room), "the chat has come")
        processes.wait_until(lambda: "older" in {listed["channelCode"] for listed in page.answer("getChannelList")["channels"]},
                             "the room has come")
