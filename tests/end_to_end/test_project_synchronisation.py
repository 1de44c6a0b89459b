import os
import random
import time

from fixture import EndToEndTest
from processes import wait_until

SYNC_ISSUE = "/api/comm/syncissue"
# By hand also with 20,000 and 10.
ISSUES, FAULTS = int(os.environ.get("MORVANE_ISSUES", 3000)), int(os.environ.get("MORVANE_FAULTS", 2))


class ProjectSynchronisation(EndToEndTest):
    """Whatever happens on the way, in the end the program has the projects and issues that the server has."""

    organisation_options = {"people": 20, "rooms": 1, "chats": 5}

    def setUp(self):
        super().setUp()
        self.projects = self.organisation.projects
        self.project = next(iter(self.projects.by_code.values()))

    def sign_in(self):
        messenger = self.start_messenger()
        page = self.keep(messenger.page())
        page.wait_for("window.WindowsBridge && document.readyState == 'complete'")
        page.ask("login", userId="hana", password="trial")
        return messenger, page

    def wait_for_events(self, page, *names):
        wait_until(lambda: set(names) <= set(page.answer("getSyncStatus")["completed"]), f"{names} have come", 120)

    def wait_for_pages(self, count):
        heard = self.organisation.heard
        wait_until(lambda: list(heard).count(f"POST {SYNC_ISSUE}") >= count, f"{count} pages of issues are asked for", 120)

    def wait_for_held_page(self):
        wait_until(lambda: f"held back POST {SYNC_ISSUE}" in self.organisation.heard, "the page is held back", 120)

    def titles(self, page, project=None):
        body = {"projectCode": (project or self.project).code}
        issues = page.answer("apiPost", path="/api/comm/getissues", body=body)["issues"]
        return {issue["issueCode"]: issue["title"] for issue in issues}

    def assert_has_all(self, page, project=None):
        def expected():
            return {issue["issueCode"]: issue["title"] for issue in self.projects.issues_of(project or self.project)}
        try:
            wait_until(lambda: self.titles(page, project) == expected(), "the issues are as the server has them", 60)
        finally:
            self.assertEqual(self.titles(page, project), expected())

    def test_lost_lines_and_killed_programs_leave_no_gap_in_a_first_synchronisation(self):
        self.projects.found_issues(self.project, ISSUES)
        codes, chance = list(self.projects.issues), random.Random(7)
        for _ in range(FAULTS):
            for is_killed in (False, True):
                self.organisation.heard.clear()
                # A change lets one page through. So no program is done before something happens to it.
                self.organisation.faults = {"rest": {SYNC_ISSUE: "after push"}}
                messenger, page = self.sign_in()
                self.wait_for_held_page()
                self.projects.change_issue(chance.choice(codes), title=f"고친 이슈 {chance.random()}")
                time.sleep(chance.random() / 10)
                if is_killed:
                    messenger.kill()
                else:
                    self.organisation.faults = {"rest": {"/api/comm/": "cut short"}}
                    self.organisation.kel.drop_connections()
                    self.wait_for_pages(4)
                    self.organisation.faults = {}
                    self.assertEqual(messenger.stop(), 0)
        self.organisation.faults = {}
        _, page = self.sign_in()
        self.wait_for_events(page, "issueReady")
        self.assert_has_all(page)

    def test_an_event_that_nobody_can_read_holds_up_no_other(self):
        first, broken, last = (self.projects.create_issue(self.project, "u2", title=title) for title in "가나다")
        for entry in self.projects._streams["issue"]:
            if entry.event["issueCode"] == broken["issueCode"]:
                entry.event["issue"] = []
            elif entry.event["issueCode"] == first["issueCode"]:
                entry.event["issue"] = first | {"commentCount": "3"}
        for _ in range(2):
            messenger, page = self.sign_in()
            self.wait_for_events(page, "issueReady")
            titles = self.titles(page)
            self.assertEqual((titles.get(first["issueCode"]), titles.get(last["issueCode"])), ("가", "다"))
            self.assertEqual(len(titles), len(self.projects.issues_of(self.project)) - 1)
            self.assertEqual(messenger.stop(), 0)

    def test_a_new_member_gets_the_older_issues_also_when_the_server_refuses_them_at_first(self):
        project = self.projects.create("u2", "여름 행사", ["u2"])
        for title in ("천막 빌리기", "초대장 보내기"):
            self.projects.create_issue(project, "u2", title=title)
        messenger, page = self.sign_in()
        self.wait_for_events(page, "projectReady", "issueReady")
        self.organisation.faults = {"rest": {"/api/comm/getissues": 503}}
        self.projects.add_member(project, "u1")
        wait_until(lambda: "POST /api/comm/getissues" in self.organisation.heard, "the older issues are asked for")
        self.assertEqual(self.titles(page, project), {})
        self.assertEqual(messenger.stop(), 0)

        self.organisation.faults = {}
        self.assert_has_all(self.sign_in()[1], project)

    def test_a_page_of_events_that_a_push_has_overtaken_brings_no_old_state_back(self):
        issue = self.projects.create_issue(self.project, "u2", title="오래된 제목")
        self.organisation.faults = {"rest": {SYNC_ISSUE: "after push"}}
        _, page = self.sign_in()
        self.wait_for_held_page()
        self.organisation.faults = {}
        self.projects.change_issue(issue["issueCode"], title="새 제목")
        self.wait_for_events(page, "issueReady")
        self.assertEqual(self.titles(page)[issue["issueCode"]], "새 제목")

    def test_an_issue_can_be_created_when_the_access_token_has_run_out(self):
        _, page = self.sign_in()
        self.wait_for_events(page, "issueReady")
        self.organisation.people.expire_access_tokens()
        body = {"projectCode": self.project.code, "title": "현수막"}
        answer = page.answer("apiPost", path="/api/comm/createissue", body=body)
        self.assertEqual(self.titles(page)[answer["issue"]["issueCode"]], "현수막")
        self.assertIn("POST /api/auth/refresh", self.organisation.heard)
