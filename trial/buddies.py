"""Whom everybody keeps in their own list: colleagues in groups, and rooms. A file remembers the lists, since clients ask
only for what has changed."""

import json
import threading

BUDDY_REMOVED = 0x0481
COLLEAGUES = 5  # in the list of somebody who has never changed it


def join(organisation):
    buddies = Buddies(organisation.folder / "buddies.json", organisation.people)

    def list_changes(person, body):
        changed = buddies.changed_since(person, body.get("buddyEventOffset", 0))
        return {"buddyEventOffset": buddies.count_changes(person),
                "buddies": [buddy for buddy in changed if not buddy["isRemoved"]],
                "removedBuddies": [buddy for buddy in changed if buddy["isRemoved"]]}

    def change(person, body):
        buddies.put(person, {name: value for name, value in body.items() if name.startswith("buddy")})
        return {}

    def remove(person, body):
        buddies.remove(person, body)
        for member in buddies.of(person):
            if member["buddyParent"] == body["buddyId"]:
                buddies.remove(person, member)
                organisation.kel.push([person.user_id], BUDDY_REMOVED, member)
        return {}

    for path, answer in {"syncbuddy": list_changes, "buddyadd": change, "modgroup": change, "buddydel": remove}.items():
        organisation.rest.serve(f"/api/buddy/{path}", answer)


class Buddies:
    """Each entry, removed ones too, has the number of its last change; a person's changes count from 1."""

    def __init__(self, file, people):
        self._file = file
        self._people = people
        self._lock = threading.Lock()
        self._lists = json.loads(file.read_text()) if file.exists() else {}

    def of(self, person):
        return [buddy for buddy in self.changed_since(person, 0) if not buddy["isRemoved"]]

    def changed_since(self, person, number):
        return [buddy for buddy in self._find_list(person) if buddy["change"] > number]

    def count_changes(self, person):
        return max(buddy["change"] for buddy in self._find_list(person))

    def put(self, person, buddy, is_removed=False):
        with self._lock:
            entries = self._lists.setdefault(person.user_id, self._find_list(person))
            known = next((entry for entry in entries if is_same(entry, buddy)), {})
            changed = known | buddy | {"change": self.count_changes(person) + 1, "isRemoved": is_removed}
            self._lists[person.user_id] = [entry for entry in entries if entry is not known] + [changed]
            self._file.write_text(json.dumps(self._lists, ensure_ascii=False))

    def remove(self, person, buddy):
        self.put(person, {"buddyId": buddy["buddyId"], "buddyParent": buddy["buddyParent"]}, is_removed=True)

    def _find_list(self, person):
        return self._lists.get(person.user_id) or self._make_first_list(person)

    def _make_first_list(self, person):
        colleagues = [other for other in self._people.by_id.values() if other is not person][:COLLEAGUES]
        first = [{"buddyId": "g1", "buddyParent": "0", "buddyName": "자주 찾는 동료", "buddyType": "G"},
                 *({"buddyId": other.user_id, "buddyParent": "g1", "buddyName": other.name, "buddyType": "U"}
                   for other in colleagues)]
        return [buddy | {"buddyOrder": str(order), "change": 1, "isRemoved": False} for order, buddy in enumerate(first)]


def is_same(one, other):
    return (one["buddyId"], one["buddyParent"]) == (other["buddyId"], other["buddyParent"])
