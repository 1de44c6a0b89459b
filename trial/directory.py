"""Who works where, a page at a time."""

from trial.people import FOUNDED, now_ms
from trial.rest import RestError
from trial.staff import POSITIONS

INFO_CHANGED = 0x0901


def join(organisation):
    people = organisation.people
    department_names = {department.dept_id: department.name for department in people.departments}

    def synchronise(_, body):
        state = {"lastSyncTime": FOUNDED, "orgEventOffset": 1}
        if body.get("lastSyncTime", 0) >= FOUNDED:
            return state | {"users": [], "depts": [], "hasMoreUsers": False, "hasMoreDepts": False}
        size = body.get("batchSize", 1000)
        users, next_user, more_users = cut_page(list(people.by_id.values()), body.get("userCursor"), size)
        # Fewer departments than people on a page: both lists have several pages, and don't end together.
        depts, next_dept, more_depts = cut_page(people.departments, body.get("deptCursor"), size // 10)
        return state | {
            "users": [describe_person(person) for person in users],
            "nextUserCursor": next_user, "hasMoreUsers": more_users,
            "depts": [describe_department(department) for department in depts],
            "nextDeptCursor": next_dept, "hasMoreDepts": more_depts}

    def describe_person(person):
        return {"userId": person.user_id, "deptId": person.dept_id, "userOrder": POSITIONS.index(person.position),
                "infoVer": person.info_version,
                "userInfo": {"loginId": person.login_id, "userName": person.name, "posName": person.position,
                             "deptName": department_names[person.dept_id], "companyName": people.departments[0].name,
                             "mobile": person.mobile, "statusMsg": person.status_message,
                             "email": f"{person.login_id}@trial.example"}}

    def tell_about(_, body):
        person = people.by_id.get(body.get("userId"))
        if not person:
            raise RestError(200, 404, "There is no such person")
        return {"user": describe_person(person)}

    def tell_about_many(_, body):
        return {"users": {user_id: describe_person(people.by_id[user_id])
                          for user_id in body["userIds"] if user_id in people.by_id}}

    def change_person(user_id, **details):
        """Whoever sees this person is told that there is something new."""
        person = people.by_id[user_id]
        for name, value in details.items():
            setattr(person, name, value)
        person.info_version = now_ms()
        organisation.kel.tell_watchers(user_id, INFO_CHANGED, {
            "command": "INFO", "userId": user_id, "users": [{"userId": user_id, "infoVer": person.info_version}]})

    organisation.rest.serve("/api/org/syncorg", synchronise)
    organisation.rest.serve("/api/org/getuserinfo", tell_about)
    organisation.rest.serve("/api/org/getuserbatch", tell_about_many)
    organisation.change_person = change_person


def describe_department(department):
    return {"deptId": department.dept_id, "parentDept": department.parent_id, "deptName": department.name,
            "deptOrder": int(department.dept_id.removeprefix("d")), "deptStatus": 0}


def cut_page(rows, cursor, size):
    """The rows from the cursor on, the cursor behind them, and whether there are more."""
    begin = int(cursor or 0)
    end = min(begin + size, len(rows))
    return rows[begin:end], str(end), end < len(rows)
