// The pages' people search over a large organisation, beside nothing but looking for the keyword in the same
// texts, one after the other.
#include <chrono>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "bench/Figures.h"
#include "messenger/common/Json.h"
#include "messenger/directory/UserSearch.h"

namespace {

constexpr int kPeople = 20'000;
constexpr int kRepeats = 51;

constexpr const char* kFamilyNames[] = {"김", "이", "박", "최", "정", "강", "조", "윤", "장", "임", "한"};
constexpr const char* kSyllables[] = {"민", "서", "지", "현", "수", "영", "준", "은", "도", "하", "유", "진"};

std::string MakeName(int number) {
    return std::string(kFamilyNames[number % 11]) + kSyllables[number / 11 % 12] +
           kSyllables[number / 132 % 12];
}

std::string Numbered(const char* prefix, int number, const char* suffix = "") {
    return std::string(prefix).append(std::to_string(number)).append(suffix);
}

Json::Value MakeUser(int number) {
    Json::Value user;
    user["userId"] = Numbered("u", number);
    user["deptId"] = Numbered("d", number / 20);
    user["userOrder"] = std::to_string(number % 20);
    Json::Value& info = user["userInfo"];
    info["loginId"] = Numbered("login", number);
    info["userName"] = MakeName(number);
    info["posName"] = "과장";
    info["deptName"] = Numbered("개발", number / 20, "팀");
    info["companyName"] = "시험회사";
    info["email"] = Numbered("login", number, "@company.example");
    info["mobile"] = Numbered("010-1234-", 1000 + number % 9000);
    return user;
}

double MillisecondsOf(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

double MedianMilliseconds(const std::function<void()>& work) {
    std::vector<double> times;
    for (int i = 0; i < kRepeats; ++i) times.push_back(MillisecondsOf(work));
    return Median(times);
}

}  // namespace

int main() {
    CUserDirectory directory;
    std::vector<std::string> texts;
    for (int number = 0; number < kPeople; ++number) {
        const Json::Value user = MakeUser(number);
        directory.UpsertUser(user["userId"].asString(), user);
        std::string& text = texts.emplace_back();
        for (const Json::Value& value : user["userInfo"]) text += value.asString() + '\n';
    }

    std::printf("Searching %d people, the first 50 wanted, median in ms\n%-32s%10s%10s%10s\n", kPeople, "",
                "first", "ours", "bare");
    volatile int found = 0;     // so that the bare search really happens
    double ours = 0, bare = 0;  // of the keyword that takes longest
    for (const char* keyword : {"김민서", "민", "0101234", "company", "nobody"}) {
        Json::Value request;
        request["keyword"] = keyword;
        request["limit"] = 50;
        const auto search = [&] { SearchUsers(directory, request); };
        const double first = MillisecondsOf(search);
        const double searched = MedianMilliseconds(search);
        const double scanned = MedianMilliseconds([&] {
            for (const std::string& text : texts) {
                if (text.find(keyword) != std::string::npos) found = found + 1;
            }
        });
        std::printf("%-32s%10.2f%10.2f%10.2f\n", keyword, first, searched, scanned);
        if (searched > ours) ours = searched, bare = scanned;
    }
    PrintFigure("search-users", ours, bare);
}
