"""What must hold when the servers fail for a while, in whichever way they tell of changes."""

import time

import processes

OUTAGE, PATIENCE = 4, 15  # seconds


class Outages:
    """For four seconds the server answers every request with 503. Fifteen seconds later nothing must be missing."""

    organisation_options = {"rooms": 40, "chats": 5}

    def setUp(self):
        super().setUp()
        self.rooms, self.rest = self.organisation.rooms, self.organisation.rest

    def sign_in(self):
        page = self.keep(self.start_messenger().page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        self.assertEqual(page.ask("login", userId="hana", password="trial")[0], "Resolve")
        return page

    def send_everywhere(self, contents):
        for room in self.rooms.by_code.values():
            self.rooms.send(room, "u2", contents)

    def wait_for_outage(self):
        processes.wait_until(lambda: self.rest.is_down, "the outage begins", 60)

    def assert_nothing_is_missing(self, page):
        def is_complete():
            missing[:] = self.list_missing(page)
            return not missing
        missing = []
        try:
            processes.wait_until(is_complete, "everything is there", PATIENCE)
        except TimeoutError:
            self.assertEqual(missing, [])

    def list_missing(self, page):
        listed = page.ask("getChannelList")[1].get("channels", [])
        missing = {*self.rooms.by_code}.difference(room["channelCode"] for room in listed)
        for room in self.rooms.by_code.values():
            if self.read(page, room) != [chat["chatCode"] for chat in room.chats]:
                missing.add(f"chats of {room.code}")
        return [*missing] + ([] if self.finds_people(page) else ["people"])

    def read(self, page, room):
        chats = page.ask("getChatList", channelCode=room.code, limit=100)[1].get("chats", [])
        return [chat["chatCode"] for chat in reversed(chats)]

    def finds_people(self, page):
        """False also when the search isn't answered."""
        return page.run("""new Promise((settle) => {
            window._searchUsersResolve = ({ users }) => settle(users.length == 1);
            WindowsBridge.postMessage(JSON.stringify({ action: 'searchUsers', keyword: '0000-3000' }));
            setTimeout(settle, 1000, false);
        })""")

    def test_after_a_reconnect(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.organisation.kel.stop()
        self.send_everywhere("연결이 끊긴 사이의 메시지")
        self.rest.go_down(OUTAGE, "/api/comm/sync")
        self.organisation.kel.start()
        self.wait_for_outage()
        self.send_everywhere("장애 중의 메시지")
        self.assert_nothing_is_missing(page)

    def test_while_the_people_come_for_the_first_time(self):
        self.rest.go_down(OUTAGE, "/api/org/")
        self.assert_nothing_is_missing(self.sign_in())

    def test_while_the_rooms_come_for_the_first_time(self):
        self.rest.go_down(OUTAGE, "/api/comm/sync")
        page = self.sign_in()
        self.wait_for_outage()
        self.assert_nothing_is_missing(page)

    def test_while_a_room_is_made(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.organisation.faults = {"rest": {"/api/": 503}}
        room = self.rooms.make("u2", "GROUP", "장애 중에 만든 방", ["u1", "u2"])
        self.rooms.send(room, "u2", "장애 중의 메시지")
        time.sleep(OUTAGE)
        self.organisation.faults = {}
        self.assert_nothing_is_missing(page)
