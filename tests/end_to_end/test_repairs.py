from unittest import mock

import processes
from fixture import EndToEndTest
from trial import notifications, ordinary_sync

ROOM = "r2"  # that of the first two people
PATHS = "/api/comm/syncchat", "/api/noti/syncnoti"


class Repairs(EndToEndTest):
    """A page lets everything come once more, from the very first change on."""

    organisation_options = {"numbered": True}

    def test_one_that_is_cut_off_leaves_nothing_as_it_once_was(self):
        rooms, changes, notis = self.organisation.rooms, self.organisation.chat_changes, self.organisation.notifications
        room = rooms.by_code[ROOM]
        edited, deleted = [chat for chat in room.chats if chat["sendUserId"] == "u2"][-2:]
        changes.edit(room, edited, "u2", "처음 고친 글")
        noti = notis.send("u1", "결재 요청")
        # Here ends the first page.
        self.keep(mock.patch.object(ordinary_sync, "CHATS_ON_A_PAGE", len(rooms.chat_events)))
        self.keep(mock.patch.object(notifications, "ON_A_PAGE", len(notis.page_of("u1", 0, 1000)["events"])))
        changes.edit(room, edited, "u2", "다시 고친 글")
        changes.delete(room, deleted, "u2")
        notis.mark_read("u1", [noti])

        messenger = self.start_messenger()
        page = self.sign_in_and_catch_up(messenger)

        def read():
            chats = {chat["chatCode"]: chat for chat in page.answer("getChatList", channelCode=ROOM)["chats"]}
            stored = {noti["notiCode"]: noti for noti in page.answer("loadMoreNotis")["notis"]}
            return {"edited": chats[edited["chatCode"]]["contents"], "deleted": chats[deleted["chatCode"]]["state"],
                    "read": stored[noti]["read"]}

        def wait_until_all_is_new():
            new = {"edited": "다시 고친 글", "deleted": -1, "read": 1}
            processes.wait_until(lambda: read() == new, "nothing is old", 60)
            processes.wait_until(lambda: "chatReady" in page.answer("getSyncStatus")["completed"], "all rooms are there")

        def receive_first_pages():
            self.organisation.heard.clear()
            self.organisation.faults = {"rest": dict.fromkeys(PATHS, "after push")}
            page.run("void WindowsBridge.postMessage(JSON.stringify({ action: 'repairSync', domains: ['chat', 'noti'] }))")
            processes.wait_until(lambda: {f"held back POST {path}" for path in PATHS} <= {*self.organisation.heard},
                                 "both are asked for")
            self.organisation.faults = {"rest": dict.fromkeys(PATHS, "silence")}
            rooms.send(room, "u2", "새 글")
            processes.wait_until(lambda: read() == {"edited": "처음 고친 글", "deleted": -1, "read": 0}, "they are stored")
            self.organisation.faults = {}

        wait_until_all_is_new()
        receive_first_pages()
        self.organisation.kel.drop_connections()
        wait_until_all_is_new()

        receive_first_pages()
        messenger.kill()
        page = self.sign_in_and_catch_up(self.start_messenger())
        wait_until_all_is_new()
