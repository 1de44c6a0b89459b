"""Who works where, a page at a time, and who is there now."""

from trial.people import now_ms


def join(organisation):
    people = organisation.people
    last_change = now_ms()

    def synchronise(_, body):
        state = {"lastSyncTime": last_change, "orgEventOffset": 1}
        if body.get("lastSyncTime", 0) >= last_change:
            return state | {"users": [], "depts": [], "hasMoreUsers": False, "hasMoreDepts": False}
        size = body.get("batchSize", 1000)
        users, next_user, more_users = cut_page(list(people.by_id.values()), body.get("userCursor"), size)
        depts, next_dept, more_depts = cut_page(people.departments, body.get("deptCursor"), size)
        return state | {
            "users": [describe_person(person) for person in users],
            "nextUserCursor": next_user, "hasMoreUsers": more_users,
            "depts": [describe_department(department) for department in depts],
            "nextDeptCursor": next_dept, "hasMoreDepts": more_depts}

    def describe_person(person):
        department = next(each for each in people.departments if each.dept_id == person.dept_id)
        return {"userId": person.user_id, "loginId": person.login_id, "deptId": person.dept_id, "userOrder": 0,
                "userInfo": {"userName": person.name, "deptName": department.name}}

    def set_presence(person, body):
        if "presence" in body:
            organisation.kel.set_presence(person.user_id, body["presence"])
        return {}

    organisation.rest.serve("/api/org/syncorg", synchronise)
    organisation.rest.serve("/api/status/setpresence", set_presence)


def describe_department(department):
    return {"deptId": department.dept_id, "parentDept": department.parent_id, "deptName": department.name,
            "deptOrder": 0, "deptStatus": 0}


def cut_page(rows, cursor, size):
    """The rows from the cursor on, the cursor behind them, and whether there are more."""
    begin = int(cursor or 0)
    end = min(begin + size, len(rows))
    return rows[begin:end], str(end), end < len(rows)
