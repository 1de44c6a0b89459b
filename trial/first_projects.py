"""The projects that have been there from the beginning, with dates of this month. Of a small organisation only those belong
to them who work there."""

from datetime import date, datetime
from itertools import count

from trial.people import now_ms

HOUR = 3_600_000

# Title, state, priority, whose it is, the day it is due, and what was said.
LAUNCH = [
    ("포장 상자 시안 고르기", "TODO", "NORMAL", "u2", 21, ["시안 세 가지를 받았습니다. 두 번째가 가장 깔끔해 보여요."]),
    ("사용 설명서 번역 맡기기", "TODO", "LOW", "u3", 25, []),
    ("출시 행사 장소 예약", "TODO", "HIGH", "u1", 14, ["3층 강당은 그 주에 비어 있습니다.", "그럼 강당으로 하시죠."]),
    ("고객 지원 답변 정리", "TODO", "NORMAL", "u3", 27, []),
    ("배터리 수명 시험", "IN_PROGRESS", "HIGH", "u3", 12,
     ["첫 번째 시제품은 18시간 갔습니다.", "목표가 20시간이었죠? 화면 밝기를 한 단계 낮춰 보면 어떨까요?",
      "네, 내일 아침에 다시 재 보겠습니다."]),
    ("제품 사진 촬영", "IN_PROGRESS", "NORMAL", "u2", 15, ["촬영은 수요일 오전입니다."]),
    ("가격표 확정", "IN_PROGRESS", "HIGH", "u1", 11, ["재무팀 의견을 기다리고 있어요."]),
    ("제품 이름 정하기", "DONE", "NORMAL", "u1", 5, ["투표 결과 ‘하늘’로 정했습니다!"]),
    ("시제품 열 대 주문", "DONE", "NORMAL", "u3", 6, []),
    ("경쟁 제품 비교표", "DONE", "LOW", "u2", 8, ["표를 공유 폴더에 올렸습니다."])]
MOVE = [
    ("이삿짐 업체 견적 받기", "DONE", "NORMAL", "u2", 7, ["세 곳에서 받았습니다."]),
    ("자리 배치도 그리기", "IN_PROGRESS", "NORMAL", "u1", 13, ["창가 자리는 제비뽑기로 할까요?"]),
    ("네트워크 배선 점검", "TODO", "HIGH", "u3", 19, []),
    ("버릴 서류 정리", "TODO", "LOW", "u2", 22, [])]

# Title, first and last day, and when it begins.
LAUNCH_DATES = [("시험 주간", 11, 15, ""), ("출시 점검 회의", 18, 18, "14:00"), ("신제품 출시 행사", 26, 26, "10:00")]
MOVE_DATES = [("배치도 확정", 13, 13, "16:00"), ("사무실 이사", 22, 23, "")]
OWN_DATES = [("건강 검진", 6, 6, "08:30"), ("영어 수업", 20, 20, "18:00")]


def join(organisation):
    projects, people = organisation.projects, organisation.people.by_id
    team = [user_id for user_id in ("u1", "u2", "u3") if user_id in people]
    owner_id = team[0]

    def found(name, icon, color, description, issues, dates):
        project = projects.create(owner_id, name, team, icon=icon, color=color, description=description)
        for title, state, priority, assignee_id, day, comments in issues:
            issue = projects.create_issue(
                project, owner_id, title=title, issueStatus=state, priority=priority, dueDate=to_ms(day),
                assigneeUserId=assignee_id, assigneeUserIds=[assignee_id])
            for hours, writer_id, text in zip(count(30, -3), team * len(comments), comments):
                projects.comment(issue["threadCode"], writer_id, text, now_ms() - hours * HOUR)
        add_dates(dates, color, project)

    def add_dates(dates, color, project=None):
        for title, first, last, time in dates:
            projects.add_date(owner_id, project, title=title, eventDate=day_of_month(first).isoformat(),
                              endDate=day_of_month(last).isoformat() if last > first else "", startTime=time, color=color)

    found("신제품 출시", "🚀", "#2f6fed", "새 제품을 이번 달 안에 선보입니다.", LAUNCH, LAUNCH_DATES)
    found("사무실 이전", "📦", "#0f9b6c", "5층에서 7층으로 옮깁니다.", MOVE, MOVE_DATES)
    add_dates(OWN_DATES, "#e08a1e")
    # What comes later gets other codes than at an earlier start, which clients may remember.
    projects.last_code = now_ms()


def day_of_month(day):
    return date.today().replace(day=day)


def to_ms(day):
    return int(datetime.combine(day_of_month(day), datetime.min.time()).timestamp() * 1000)
