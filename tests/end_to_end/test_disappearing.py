import contextlib
import os
import shutil
import signal
import subprocess
import time

from fixture import EndToEndTest
from installation import STORE_KEY, Installation
from logind import Logind
from processes import wait_until

TEXT = "secret 4711"
DISAPPEARS = 0x8001
LAST_CHAT = "document.querySelector('#chats').lastElementChild"


def holds_text(data):
    return any(TEXT.encode(code) in data for code in ("utf-8", "utf-16-le"))


class Disappearing(EndToEndTest):
    """Hana and Duri have a room, and write there what disappears."""

    organisation_options = {"rooms": 2, "chats": 3}

    def setUp(self):
        super().setUp()
        self.room = self.organisation.rooms.by_code["r2"]
        data_folder = self.installation.home / ".config/MorvaneTalk"
        data_folder.mkdir(parents=True)
        (data_folder / "enable_debug_log.flag").touch()

    def start(self, login_id, installation=None):
        messenger = self.start_messenger(installation=installation)
        page = self.keep(messenger.page())
        page.sign_in(login_id)
        page.click_when_there("#rooms [data-channel-code=r2]")
        page.wait_for(f"{LAST_CHAT} != null")
        return messenger, page

    def receive(self, page, seconds):
        """Duri writes and begins a thread on it, Hana opens it. Returns when it will be gone."""
        self.organisation.rooms.send(self.room, "u2", TEXT, chatType=DISAPPEARS, additional={"burnSeconds": seconds})
        self.organisation.projects.open_chat_thread(self.room, self.room.chats[-1], "u2")
        wait_until(lambda: page.answer("getThreadsByChannel", channelCode="r2")["threads"], "the thread is stored")
        page.click_when_there("button.burning")
        page.wait_for(f"{LAST_CHAT}.innerText.includes('{TEXT}')")
        return self.room.chats[-1]["burn"]["roomDeadline"] / 1000

    def wait_until_gone(self, page):
        page.wait_for(f"{LAST_CHAT}.innerText.includes('사라진 메시지')")
        self.assertNotIn(TEXT, page.run("document.body.innerText"))

    def find_on_disk(self):
        """The files that hold the text, those of stores also where it was deleted."""
        copies = self.folder / "copies"
        shutil.copytree(self.installation.home, copies, ignore=shutil.ignore_patterns("run", "*.socket"))
        for store in copies.rglob("users/**/*.db"):
            subprocess.run([f"{os.environ['MORVANE_BUILD']}/bin/decrypt_store", store, STORE_KEY], check=True)
        found = [file.name for file in copies.rglob("*") if file.is_file() and holds_text(file.read_bytes())]
        shutil.rmtree(copies)
        return found

    @contextlib.contextmanager
    def pause(self, messenger):
        """The machine sleeps; the files stand still."""
        messenger.process.send_signal(signal.SIGSTOP)
        try:
            yield
        finally:
            messenger.process.send_signal(signal.SIGCONT)

    def test_a_message_is_gone_from_both_screens_and_disks_at_its_deadline(self):
        (self.folder / "second").mkdir()
        second = Installation(self.folder / "second", os.environ["MORVANE_BUILD"], self.organisation)
        (_, hana), (_, duri) = self.start("hana"), self.start("duri", second)
        hana.click("#burn-time")
        hana.click("#chat-text")
        hana.type(TEXT)
        hana.click("#composer button:last-child")
        duri.wait_for("document.querySelector('button.burning') != null")
        self.assertNotIn(TEXT, duri.run("document.body.innerText"))
        duri.click("button.burning")
        for page in (hana, duri):
            page.wait_for(f"/{TEXT}[^]* [1-9]0?초/.test({LAST_CHAT}.innerText)")
        for page in (hana, duri):
            self.wait_until_gone(page)

    def test_a_machine_that_slept_wipes_it_right_after_the_wake(self):
        logind = self.keep(Logind())
        self.installation.variables |= logind.environment
        messenger, page = self.start("hana")
        deadline = self.receive(page, 3)
        logind.tell("sleep")
        with self.pause(messenger):
            self.assertEqual(self.find_on_disk(), ["chats.db"])
            [log] = self.installation.home.rglob("chats.db-wal")
            salt = log.read_bytes()[16:24]
            time.sleep(max(0, deadline - time.time()) + 0.5)
        logind.tell("wake")
        self.wait_until_gone(page)
        with self.pause(messenger):
            self.assertEqual(self.find_on_disk(), [])
            self.assertNotIn(salt, log.read_bytes())  # nor are old pages left in the log

    def test_a_program_that_was_killed_wipes_it_at_the_next_sign_in(self):
        messenger, page = self.start("hana")
        deadline = self.receive(page, 3)
        messenger.kill()
        time.sleep(max(0, deadline - time.time()))
        self.assertEqual(self.find_on_disk(), ["chats.db"])
        messenger, page = self.start("hana")
        self.wait_until_gone(page)
        with self.pause(messenger):
            self.assertEqual(self.find_on_disk(), [])

    def test_no_pin_outlives_it(self):
        messenger, page = self.start("hana")
        self.receive(page, 5)
        chat = self.room.chats[-1]
        page.answer("pinMessage", channelCode="r2", chatCode=chat["chatCode"], contents=TEXT)
        self.assertNotIn(TEXT, str(self.room.additional))
        self.organisation.chat_changes.pin(self.room, chat, "u2", TEXT)  # as other programs do
        page.wait_for("document.querySelector('#pins button') != null")
        self.assertNotIn(TEXT, page.run("document.querySelector('#pins').innerText"))
        self.wait_until_gone(page)
        page.answer("repairSync", domains=["chat"])
        self.assertNotIn(TEXT, str([page.answer("getChannelList"), page.answer("getChannel", channelCode="r2")]))
        self.assertNotIn(TEXT, page.run("document.body.innerText"))
        with self.pause(messenger):
            self.assertEqual(self.find_on_disk(), [])

    def test_a_window_that_cannot_show_it_never_receives_it(self):
        messenger, page = self.start("hana")
        page.click("#open-notes")
        other = self.keep(messenger.page("/memoList.html"))
        other.wait_for("document.readyState == 'complete'")
        other.run("""
            heard = [];
            addEventListener('message', ({ data }) => heard.push(data));
            for (const name of ['_openChatResolve', '_getChatListResolve']) window[name] = (answer) => heard.push(answer);
        """)
        wait_until(lambda: page.answer("getChatList", channelCode="r2") and other.run("heard.length"), "it hears answers")
        other.run("heard.length = 0")
        self.receive(page, 60)
        chat_code = self.room.chats[-1]["chatCode"]
        for action, details in (("openChat", {"chatCodes": [chat_code]}), ("getChatList", {})):
            self.assertIn(TEXT, str(page.answer(action, channelCode="r2", **details)))
        heard = other.wait_for("heard.some(({ chats }) => chats) && JSON.stringify(heard)")
        self.assertIn(chat_code, heard)
        self.assertNotIn(TEXT, heard)
