#include <array>
#include <random>
#include <string>

#include "bench/search/SearchBench.h"

namespace {

constexpr std::array kWords = {
    "확인",       "부탁드립니다", "오후",   "일정",     "보고서",   "검토",  "고객사", "미팅",   "회신",
    "감사합니다", "견적서",       "수정본", "공유",     "드라이브", "링크",  "서버",   "배포",   "점검",
    "완료",       "예정입니다",   "휴가",   "결재",     "요청",     "승인",  "대기",   "팀장님", "전달",
    "내일까지",   "가능",         "할까요", "프로젝트", "예산",     "초안",  "회의실", "예약",   "변경",
    "참석",       "인원",         "명단",   "첨부",     "release",  "build", "hotfix", "QA",     "report",
    "OK",         "deadline",     "v2.1",   "PR",       "merge"};

std::string MakeText(std::mt19937& random, int number) {
    std::string text = number % 3 == 0 ? kPhrase : "안내";
    for (int words = 4 + random() % 12; words > 0; --words) {
        text.append(" ").append(kWords[random() % kWords.size()]);
    }
    return text + " " + std::to_string(random() % 100'000);
}

}  // namespace

void FillChats(CChatDB& store) {
    constexpr int kRooms = 500;
    constexpr int kPage = 1000;
    for (int room = 0; room < kRooms; ++room) store.AddMember("CH" + std::to_string(room), kOwnUser, 1);
    std::mt19937 random(1);
    for (int first = 0; first < kChats; first += kPage) {
        Json::Value chats;
        for (int number = first; number < first + kPage; ++number) {
            Json::Value& chat = chats.append(Json::objectValue);
            chat["channelCode"] = "CH" + std::to_string(random() % kRooms);
            chat["chatCode"] = "CT" + std::to_string(1'000'000 + number);
            chat["sendUserId"] = "u" + std::to_string(random() % 300);
            chat["contents"] = MakeText(random, number);
            chat["sendDate"] = Json::Int64(1'700'000'000'000 + number * 1000LL);
            chat["chatType"] = 1;
        }
        if (!store.RunInTransaction([&] { return store.UpsertChatsJson(chats, kOwnUser) == kPage; })) {
            qFatal("Chats can't be stored");
        }
    }
}
