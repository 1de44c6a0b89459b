import os

import processes
from fixture import EndToEndTest
from installation import Installation

REFUSED = {"rest": {"/api/comm/sync": 503}}
RETRIEVED = 0x10
SMALL = {"people": 20, "rooms": 1, "chats": 5}


class Notes:
    """In both ways of synchronising."""

    def start_messengers(self):
        """Of Hana and Duri, signed in."""
        messengers = [self.start_messenger(), self.start_messenger(installation=self.second_installation)]
        return messengers, [self.sign_in_and_catch_up(messenger, login_id)
                            for messenger, login_id in zip(messengers, ("hana", "duri"))]

    def setUp(self):
        super().setUp()
        (self.folder / "second").mkdir()
        self.second_installation = Installation(self.folder / "second", os.environ["MORVANE_BUILD"], self.organisation)

    def write_note(self, messenger, page, receiver_ids, text):
        """In the window for it, which closes then."""
        page.answer("openMessageSendWindow", userIds=receiver_ids[:1])
        composer = self.keep(messenger.page("/message.html"))
        composer.wait_for("document.querySelector('#receivers .chip') != null")
        for receiver_id in receiver_ids[1:]:
            composer.click("#receiver-search")
            composer.type(self.organisation.people.by_id[receiver_id].name)
            composer.wait_for("!document.querySelector('#found-receivers').hidden")
            composer.press("Enter")
            composer.wait_for("document.querySelector('#found-receivers').hidden")
        composer.click("#message-text")
        composer.type(text)
        composer.click("#send-message")

    def find_sent(self, page):
        return next((note for note in page.answer("syncMessage")["messages"] if note["sendUserId"] == "u1"), None)

    def find(self, page, code):
        return next((note for note in page.answer("syncMessage")["messages"] if note["messageCode"] == code), {})

    def wait_for_note(self, page, code, condition, what):
        processes.wait_until(lambda: condition(self.find(page, code)), what)

    def test_a_note_is_read_and_recalled_and_all_of_it_stands_after_a_restart_without_synchronisation(self):
        messengers, (hana, duri) = self.start_messengers()
        self.wait_for_note(hana, "n1", lambda note: note.get("contents"), "a note from before has its contents")
        self.write_note(messengers[0], hana, ["u2", "u3"], "3시입니다")
        code = processes.wait_until(lambda: self.find_sent(hana), "the note is sent")["messageCode"]
        self.wait_for_note(duri, code, lambda note: note.get("contents") == "<p>3시입니다</p>", "the note has arrived")
        self.assertGreater(duri.answer("getMessageCounts")["counts"]["inboxUnread"], 0)

        duri.answer("readMessage", messageCode=code, sendUserId="u1")
        self.wait_for_note(hana, code, lambda note: '"readDate":0' not in note["receivers"], "both have read it")
        hana.answer("retrieveMessage", messageCode=code)
        self.wait_for_note(duri, code, lambda note: note["state"] & RETRIEVED, "it is recalled")

        boxes = [page.answer("syncMessage") for page in (hana, duri)]
        for messenger in messengers:
            self.assertEqual(messenger.stop(), 0)
        self.organisation.faults = REFUSED
        _, pages = self.start_messengers()
        self.assertEqual([page.answer("syncMessage") for page in pages], boxes)


class NotesTheOrdinaryWay(Notes, EndToEndTest):
    organisation_options = SMALL


class NotesWithNumberedChanges(Notes, EndToEndTest):
    organisation_options = SMALL | {"numbered": True}
