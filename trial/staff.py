"""Who works in the organisation: made-up people in made-up departments, the same ones at every start."""

import random
from dataclasses import dataclass
from itertools import islice, product

PEOPLE_IN_A_TEAM = 20

DIVISIONS = ["경영지원본부", "영업본부", "개발본부", "생산본부", "품질본부", "해외사업본부", "고객지원본부", "기술연구소"]
TEAMS = ["기획", "인사", "재무", "구매", "영업", "마케팅", "개발", "설계", "시험", "생산", "품질", "물류", "보안", "교육", "홍보"]
POSITIONS = ["부장", "차장", "과장", "대리", "주임", "사원"]  # the first ones stand first in each list

FAMILY_NAMES = [("김", "kim"), ("이", "lee"), ("박", "park"), ("최", "choi"), ("정", "jung"), ("강", "kang"), ("조", "cho"),
                ("윤", "yoon"), ("장", "jang"), ("임", "lim"), ("한", "han"), ("오", "oh"), ("서", "seo"), ("신", "shin")]
SYLLABLES = [("민", "min"), ("서", "seo"), ("지", "ji"), ("현", "hyun"), ("수", "soo"), ("영", "young"), ("준", "jun"),
             ("은", "eun"), ("도", "do"), ("하", "ha"), ("유", "yu"), ("진", "jin"), ("태", "tae"), ("윤", "yun"), ("경", "kyung")]


@dataclass
class Department:
    dept_id: str
    parent_id: str  # empty for the organisation itself
    name: str


@dataclass
class Person:
    user_id: str
    login_id: str
    name: str
    dept_id: str
    position: str
    mobile: str
    presence: int = 0  # 0 offline, 1 online, 2 away, and others
    chosen_presence: int = 1  # whenever the person is signed in
    status_message: str = ""
    password: str = "trial"
    info_version: int = 1  # greater with each change of what is said above, also after a restart


def make_staff(count):
    """The departments, each after the one above it, and the people. The first three are those who sign in by habit."""
    company = Department("d1", "", "시험회사")
    planning, development = Department("d2", "d1", "기획팀"), Department("d3", "d1", "개발팀")
    divisions = [Department(f"d{number}", "d1", name) for number, name in enumerate(DIVISIONS, 4)]
    names = ((division, f"{team}{number}팀") for number, team, division in product(range(1, 100), TEAMS, divisions))
    teams = [Department(f"d{number}", division.dept_id, name)
             for number, (division, name) in enumerate(islice(names, count // PEOPLE_IN_A_TEAM + 1), 4 + len(divisions))]

    people = [
        Person("u1", "hana", "김하나", "d2", "과장", "010-0000-0001"),
        Person("u2", "duri", "이두리", "d2", "대리", "010-0000-0002", presence=1),
        Person("u3", "sena", "박세나", "d3", "사원", "010-0000-0003", presence=2)]
    chance = random.Random(1)
    people += [make_person(number, chance, teams) for number in range(len(people) + 1, count + 1)]
    return [company, planning, development, *divisions, *teams], people


def make_person(number, chance, teams):
    parts = [chance.choice(FAMILY_NAMES), chance.choice(SYLLABLES), chance.choice(SYLLABLES)]
    korean, latin = ("".join(letters) for letters in zip(*parts))
    return Person(f"u{number}", f"{latin}{number}", korean, chance.choice(teams).dept_id, chance.choice(POSITIONS),
                  f"010-{number // 10000:04}-{number % 10000:04}", presence=chance.choice([0, 1, 1, 2]))
