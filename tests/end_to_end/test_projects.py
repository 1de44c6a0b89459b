import json
import os

from fixture import EndToEndTest
from installation import Installation
from processes import wait_until

REFUSED = {f"/api/comm/{path}": 503 for path in (
    "syncproject", "syncissue", "syncthread", "synccalendar", "getproject", "getissue", "getthread")}
READY = {"projectReady", "issueReady", "threadReady"}
DONE = ".column[data-state=DONE]"


class Projects(EndToEndTest):
    """The board of a project, and the windows of its issues."""

    organisation_options = {"people": 20, "rooms": 1, "chats": 5}

    def setUp(self):
        super().setUp()
        self.projects = self.organisation.projects
        self.project = next(iter(self.projects.by_code.values()))
        self.issue = next(issue for issue in self.projects.issues_of(self.project) if issue["commentCount"] > 1)

    def open_board(self, login_id="hana", installation=None):
        """The program and its page, which shows the first project."""
        messenger = self.start_messenger(installation=installation)
        page = self.keep(messenger.page())
        page.sign_in(login_id)
        page.wait_for_view("main")
        page.click("#open-projects")
        page.wait_for(f"document.querySelectorAll('.card').length == {len(self.projects.issues_of(self.project))}")
        return messenger, page

    def open_issue(self, messenger, page):
        page.click(find_card(self.issue))
        window = self.keep(messenger.page("/issue.html"))
        window.wait_for(f"document.querySelector('#issue-title').innerText == {json.dumps(self.issue['title'])}")
        return window

    def test_a_team_shares_its_board_and_talks_about_an_issue(self):
        (self.folder / "second").mkdir()
        second = Installation(self.folder / "second", os.environ["MORVANE_BUILD"], self.organisation)
        hana, duri = self.open_board(), self.open_board("duri", second)

        hana[1].drag(find_card(self.issue), DONE)
        for _, page in (hana, duri):
            page.wait_for(f"document.querySelector('{DONE} {find_card(self.issue)}') != null")

        hana[1].click("#new-issue")
        hana[1].type("로고 파일 보내기")
        hana[1].click("#dialog .main")
        duri[1].wait_for("document.querySelector('.column[data-state=TODO]').innerText.includes('로고 파일 보내기')")

        windows = [self.open_issue(*each) for each in (hana, duri)]
        windows[0].click("#composer textarea")
        windows[0].type("다 됐습니다!")
        windows[0].click("#composer button")
        for window in windows:
            window.wait_for("document.querySelector('#chats').lastElementChild.innerText.includes('다 됐습니다!')")

    def test_boards_and_comments_open_after_a_restart_while_the_server_refuses_all_that_has_to_do_with_them(self):
        messenger, page = self.open_board()
        wait_until(lambda: READY <= set(page.answer("getSyncStatus")["completed"]), "the projects are there")
        self.assertEqual(messenger.stop(), 0)

        self.organisation.faults = {"rest": REFUSED}
        window = self.open_issue(*self.open_board())
        window.wait_for(f"document.querySelectorAll('.chat').length == {self.issue['commentCount']}")


def find_card(issue):
    return f".card[data-issue-code={issue['issueCode']}]"
