from fixture import EndToEndTest
from processes import wait_until

ROOM = "r2"  # that of the first two people


class Threads:
    """A thread shows the message that it is about, as long as there is one."""

    def wait_for_texts(self, page, *texts):
        """Of the messages with threads in the room, as the program has them stored."""
        def read():
            threads = page.answer("getThreadsByChannel", channelCode=ROOM)["threads"]
            return [thread["chatContents"] + thread["chatPreview"] for thread in threads] == list(texts)
        wait_until(read, f"the threads are about {texts}")

    def test_a_message_that_is_deleted_loses_its_text_there_too(self):
        room, delete = self.organisation.rooms.by_code[ROOM], self.organisation.chat_changes.delete
        first, second, third = [chat for chat in room.chats if chat["sendUserId"] == "u2"][-3:]
        for chat in (first, second, third):
            self.organisation.projects.open_chat_thread(room, chat, "u2")
        texts = [chat["contents"] * 2 for chat in (first, second, third)]
        messenger = self.start_messenger()
        page = self.sign_in_and_catch_up(messenger)
        self.wait_for_texts(page, *texts)

        delete(room, first, "u2")
        self.wait_for_texts(page, "", *texts[1:])
        self.assertEqual(messenger.stop(), 0)
        delete(room, second, "u2")
        page = self.sign_in_and_catch_up(self.start_messenger())
        self.wait_for_texts(page, "", "", texts[2])


class ThreadsTheOrdinaryWay(Threads, EndToEndTest):
    pass


class ThreadsWithNumberedChanges(Threads, EndToEndTest):
    organisation_options = {"numbered": True}


class Changes(EndToEndTest):
    def test_an_edit_and_a_new_issue_work_although_the_access_token_has_run_out(self):
        room = self.organisation.rooms.by_code[ROOM]
        mine = next(chat for chat in room.chats[::-1] if chat["sendUserId"] == "u1")
        page = self.sign_in_and_catch_up(self.start_messenger())
        key = {"channelCode": ROOM, "chatCode": mine["chatCode"]}
        self.organisation.people.expire_access_tokens()
        page.answer("modChat", **key, contents="고친 글")
        [chat] = [chat for chat in page.answer("getChatList", channelCode=ROOM)["chats"]
                  if chat["chatCode"] == mine["chatCode"]]
        self.assertEqual((chat["contents"], mine["contents"]), ("고친 글", "고친 글"))

        project = next(iter(self.organisation.projects.by_code.values()))
        self.organisation.people.expire_access_tokens()
        page.answer("apiPost", path="/api/comm/createissue", body={"projectCode": project.code, "title": "새 이슈"})
        self.assertEqual(self.organisation.projects.issues_of(project)[-1]["title"], "새 이슈")

        self.assertEqual(page.ask("logout")[0], "Resolve")
        for action, details in (("apiPost", {"path": "/api/comm/getissues", "body": {"projectCode": project.code}}),
                                ("getAllIssues", {}), ("getThreadsByChannel", {"channelCode": ROOM})):
            self.assertEqual(page.ask(action, **details)[0], "Reject", action)

    def test_the_window_of_an_issue_is_called_what_the_issue_is_called(self):
        desktop = self.open_desktop()
        projects = self.organisation.projects
        issue = next(iter(projects.issues.values()))
        page = self.sign_in_and_catch_up(self.start_messenger(desktop=desktop))
        wait_until(lambda: "issueReady" in page.answer("getSyncStatus")["completed"], "the issues are there")
        page.run(f"""WindowsBridge.postMessage(JSON.stringify(
            {{action: 'openWindow', type: 'issue', issueCode: '{issue["issueCode"]}'}}))""")
        desktop.wait_for_window(issue["title"])
        projects.change_issue(issue["issueCode"], title="새 이름")
        desktop.wait_for_window("새 이름")
