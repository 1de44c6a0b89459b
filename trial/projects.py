"""The projects of teams: their issues, a thread of comments for each, and their dates. Whatever happens is noted as an event
of its stream, and told to all members, also to whoever did it.

`first_projects.py` founds those that have been there from the beginning. Clients ask below /api/comm/. Tests call
`organisation.projects`:

    project = projects.create("u1", "여름 행사", ["u1", "u2"])
    issue = projects.create_issue(project, "u2", title="포스터")
    projects.change_issue(issue["issueCode"], issueStatus="DONE")
    projects.comment(issue["threadCode"], "u2", "다 됐습니다.")
    projects.found_issues(project, 20_000)      # an event for each, of which nobody is told
"""

import threading
from bisect import bisect_right
from calendar import monthrange
from dataclasses import dataclass, field

from trial.people import now_ms
from trial.rest import RestError

PUSHES = {"issue": 0x028A, "project": 0x028B, "thread": 0x028C, "cal": 0x028D}  # by stream
NO_SUCH_PROJECT, NO_SUCH_ISSUE, NO_SUCH_THREAD = 200001, 200002, 200003


@dataclass
class Project:
    about: dict  # as clients get it
    members: dict  # user ids, and since when each belongs to it
    channels: list  # codes of rooms

    @property
    def code(self):
        return self.about["projectCode"]

    def describe(self):
        date = self.about["createdDate"]
        return {"projectCode": self.code, "project": self.about,
                "members": [{"projectCode": self.code, "userId": user_id, "createdDate": since}
                            for user_id, since in self.members.items()],
                "channels": [{"projectCode": self.code, "channelCode": code, "createdDate": date} for code in self.channels]}


@dataclass
class Thread:
    root: dict  # codes of the issue, or of the chat and its room
    members: dict  # those of the project or the room
    comments: list = field(default_factory=list)


@dataclass
class Entry:
    """Of a stream. Whoever is among the readers when the stream is read gets the event."""
    event: dict
    readers: dict | set


def join(organisation):
    organisation.projects = projects = Projects(organisation)

    def synchronise(stream):
        def answer(person, body):
            return projects.page_of(stream, person.user_id, body.get(f"{stream}EventOffset", 0), body.get("limit", 200))
        return answer

    def create(person, body):
        user_ids = dict.fromkeys([person.user_id, *body.get("members", [])])
        more = pick(body, "icon", "color", "description", "deadline")
        return {"project": projects.create(person.user_id, body["projectName"], user_ids, **more).about}

    def get_mine(person, _):
        mine = [project for project in list(projects.by_code.values()) if person.user_id in project.members]
        return {"projects": [project.about | {"issueCount": len(projects.issues_of(project))} for project in mine]}

    def create_issue(person, body):
        return {"issue": projects.create_issue(find_project(person, body), person.user_id, **pick(body, *CHANGEABLE))}

    def update_issue(person, body):
        issue = projects.issues.get(body["issueCode"])
        if not issue or person.user_id not in projects.by_code[issue["projectCode"]].members:
            raise RestError(200, NO_SUCH_ISSUE, "There is no such issue")
        return {"issue": projects.change_issue(issue["issueCode"], **pick(body, *CHANGEABLE))}

    def get_issues(person, body):
        return {"issues": projects.issues_of(find_project(person, body))}

    def add_comment(person, body):
        find_thread(person, body)
        comment = projects.comment(body["threadCode"], person.user_id, body["contents"])
        return {"commentId": comment["commentId"], "dateTime": comment["createdDate"]}

    def get_comments(person, body):
        return {"comments": find_thread(person, body).comments}

    def create_date(person, body):
        project = find_project(person, body) if body.get("projectCode") else None
        return {"event": projects.add_date(person.user_id, project, **pick(body, *DATE_MEMBERS))}

    def get_dates(person, body):
        return {"events": projects.dates_of(person.user_id, body["year"], body["month"])}

    def find_project(person, body):
        project = projects.by_code.get(body.get("projectCode"))
        if not project or person.user_id not in project.members:
            raise RestError(200, NO_SUCH_PROJECT, "There is no such project")
        return project

    def find_thread(person, body):
        thread = projects.threads.get(body.get("threadCode"))
        if not thread or person.user_id not in thread.members:
            raise RestError(200, NO_SUCH_THREAD, "There is no such thread")
        return thread

    for path, answer in {
            "syncproject": synchronise("project"), "syncissue": synchronise("issue"), "syncthread": synchronise("thread"),
            "synccalendar": synchronise("cal"), "createproject": create, "getprojects": get_mine, "createissue": create_issue,
            "updateissue": update_issue, "addthreadcomment": add_comment, "getissues": get_issues,
            "getthreadcomments": get_comments, "createcalevent": create_date, "getcaleventsbymouth": get_dates}.items():
        organisation.rest.serve(f"/api/comm/{path}", answer)


CHANGEABLE = ["title", "description", "issueStatus", "priority", "assigneeUserId", "assigneeUserIds", "labels", "dueDate",
              "issueType", "parentIssueCode", "milestoneCalCode", "sprintCalCode"]
DATE_MEMBERS = ["title", "eventDate", "endDate", "startTime", "endTime", "location", "category", "color", "eventType"]


class Projects:
    """Any thread, except that of the Kel server."""

    def __init__(self, organisation):
        self._organisation = organisation
        self._lock = threading.RLock()
        self.by_code = {}
        self.issues = {}  # by code, as clients get them; a change makes a new one
        self.threads = {}  # by code
        self._dates = []  # entries of the calendar, with their readers
        self._streams = {stream: [] for stream in PUSHES}
        # Events have greater numbers than any before, also of an earlier start: clients hear of the first projects anew.
        self._last_event_id = now_ms()
        self.last_code = 0

    def create(self, owner_id, name, user_ids, channels=(), **more):
        with self._lock:
            date = now_ms()
            about = {"projectCode": self._make_code("p"), "projectName": name, "icon": "", "color": "", "description": "",
                     "projectStatus": "ACTIVE", "ownerUserId": owner_id, "deadline": 0, "modDate": date,
                     "createdDate": date} | more
            project = Project(about, dict.fromkeys(user_ids, date), list(channels))
            self.by_code[project.code] = project
            self._tell("project", project.members, {"eventType": "CREATE_PROJECT"} | project.describe())
            return project

    def add_member(self, project, user_id):
        with self._lock:
            project.members[user_id] = now_ms()
            self._tell("project", project.members, {"eventType": "ADD_MEMBER", "userId": user_id} | project.describe())

    def create_issue(self, project, reporter_id, **details):
        with self._lock:
            issue = self._make_issue(project, reporter_id, details)
            self._tell("issue", project.members, describe_issue("CREATE_ISSUE", issue))
            self._tell("thread", project.members, {
                "eventType": "CREATE_ISSUE_THREAD", "issueCode": issue["issueCode"], "threadCode": issue["threadCode"],
                "createdDate": issue["createdDate"], "issueTitle": issue["title"], "issueStatus": issue["issueStatus"],
                "commentCount": 0})
            return issue

    def found_issues(self, project, count):
        """Many at once, for whoever synchronises later. Their threads come without events."""
        with self._lock:
            for number in range(1, count + 1):
                issue = self._make_issue(project, project.about["ownerUserId"], {"title": f"점검 항목 {number}"})
                self._note("issue", project.members, describe_issue("CREATE_ISSUE", issue))

    def change_issue(self, code, **changes):
        """Moves it to another column, for instance."""
        with self._lock:
            date, issue = now_ms(), self.issues[code]
            if changes.get("issueStatus", issue["issueStatus"]) != issue["issueStatus"]:
                changes["completedDate"] = date if changes["issueStatus"] == "DONE" else 0
            self.issues[code] = issue = issue | changes | {"modDate": date}
            self._tell("issue", self.by_code[issue["projectCode"]].members, describe_issue("MOD_ISSUE", issue))
            return issue

    def issues_of(self, project):
        with self._lock:
            return [issue for issue in self.issues.values() if issue["projectCode"] == project.code]

    def open_chat_thread(self, room, chat, user_id):
        """Its code. Comments on a chat are for everybody in the room."""
        with self._lock:
            code, root = self._make_code("t"), {"chatCode": chat["chatCode"], "channelCode": room.code}
            self.threads[code] = Thread(root, room.members)
            self._tell("thread", room.members, {
                "eventType": "CREATE_CHAT_THREAD", "threadCode": code, "channelName": room.name, "creatorUserId": user_id,
                "chatContents": chat["contents"], "chatPreview": chat["contents"], "chatType": chat["chatType"],
                "chatDate": chat["sendDate"], "additional": chat.get("additional", {}), "participants": [user_id],
                "commentCount": 0, "createdDate": now_ms()} | root)
            return code

    def comment(self, thread_code, user_id, text, date=None):
        """`date` is for those that are older than the organisation."""
        with self._lock:
            thread, date = self.threads[thread_code], date or now_ms()
            self.last_code += 1
            comment = {"commentId": self.last_code, "threadCode": thread_code, "userId": user_id, "contents": text,
                       "createdDate": date}
            thread.comments.append(comment)
            count = len(thread.comments)
            if "issueCode" in thread.root:
                code = thread.root["issueCode"]
                self.issues[code] = self.issues[code] | {"commentCount": count}
            self._tell("thread", thread.members, {
                "eventType": "ADD_COMMENT", "threadCode": thread_code, "commentCount": count, "sendUserId": user_id,
                "commentId": comment["commentId"], "commentContents": text, "modDate": date} | thread.root)
            return comment

    def add_date(self, user_id, project=None, **details):
        """To the calendar of the project, else to that of the user alone."""
        with self._lock:
            date, readers = now_ms(), project.members if project else {user_id}
            entry = {"calCode": self._make_code("c"), "userId": user_id, "projectCode": project.code if project else "",
                     "eventType": "PROJECT" if project else "PERSONAL", "endDate": "", "startTime": "", "endTime": "",
                     "location": "", "category": "", "color": "", "alertMinutes": 0, "modDate": date,
                     "createdDate": date} | details
            self._dates.append(Entry(entry, readers))
            self._tell("cal", readers, {"eventType": "CREATE_CAL", "calCode": entry["calCode"], "event": entry})
            return entry

    def dates_of(self, user_id, year, month):
        begin = f"{year:04}-{month:02}-01"
        end = f"{begin[:-2]}{monthrange(year, month)[1]}"
        with self._lock:
            mine = [date.event for date in self._dates if user_id in date.readers]
        return [date for date in mine if date["eventDate"] <= end and (date["endDate"] or date["eventDate"]) >= begin]

    def page_of(self, stream, user_id, known, limit):
        """Of the events after the last one that the client knows."""
        with self._lock:
            entries, events = self._streams[stream], []
            position = bisect_right(entries, known, key=get_id)
            while position < len(entries) and len(events) < limit:
                if user_id in entries[position].readers:
                    events.append(entries[position].event)
                position += 1
            return {"events": events, "lastEventId": get_id(entries[position - 1]) if position else known,
                    "hasMore": position < len(entries)}

    def _make_issue(self, project, reporter_id, details):
        date, code = now_ms(), self._make_code("i")
        issue = {"issueCode": code, "projectCode": project.code, "channelCode": "", "title": "", "description": "",
                 "issueStatus": "TODO", "priority": "NORMAL", "assigneeUserId": "", "reporterUserId": reporter_id,
                 "labels": "", "dueDate": 0, "completedDate": 0, "modDate": date, "createdDate": date,
                 "threadCode": f"t-{code}", "commentCount": 0, "childCount": 0, "issueType": "TASK",
                 "parentIssueCode": "", "milestoneCalCode": "", "sprintCalCode": ""} | details
        self.issues[code] = issue
        self.threads[issue["threadCode"]] = Thread({"issueCode": code}, project.members)
        return issue

    def _make_code(self, letter):
        self.last_code += 1
        return f"{letter}{self.last_code}"

    def _tell(self, stream, readers, event):
        self._organisation.kel.push(list(readers), PUSHES[stream], self._note(stream, readers, event))

    def _note(self, stream, readers, event):
        self._last_event_id += 1
        event = {"eventId": self._last_event_id, "eventDate": now_ms()} | event
        self._streams[stream].append(Entry(event, readers))
        return event


def describe_issue(kind, issue):
    return {"eventType": kind, "issueCode": issue["issueCode"], "issue": issue}


def pick(body, *names):
    return {name: body[name] for name in names if name in body}


def get_id(entry):
    return entry.event["eventId"]
