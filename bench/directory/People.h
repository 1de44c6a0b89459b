// Made-up people of a large organisation, as the server sends them.
#pragma once

#include <json/value.h>

#include <string>

constexpr int kPeopleInATeam = 20;

inline std::string Numbered(const char* prefix, int number, const char* suffix = "") {
    return std::string(prefix).append(std::to_string(number)).append(suffix);
}

inline std::string MakeName(int number) {
    constexpr const char* kFamilyNames[] = {"김", "이", "박", "최", "정", "강", "조", "윤", "장", "임", "한"};
    constexpr const char* kSyllables[] = {"민", "서", "지", "현", "수", "영",
                                          "준", "은", "도", "하", "유", "진"};
    return std::string(kFamilyNames[number % 11]) + kSyllables[number / 11 % 12] +
           kSyllables[number / 132 % 12];
}

inline Json::Value MakeUser(int number) {
    const int team = number / kPeopleInATeam;
    Json::Value user;
    user["userId"] = Numbered("u", number);
    user["deptId"] = Numbered("d", team);
    user["userOrder"] = std::to_string(number % kPeopleInATeam);
    Json::Value& info = user["userInfo"];
    info["loginId"] = Numbered("login", number);
    info["userName"] = MakeName(number);
    info["posName"] = "과장";
    info["deptName"] = Numbered("개발", team, "팀");
    info["companyName"] = "시험회사";
    info["email"] = Numbered("login", number, "@company.example");
    info["mobile"] = Numbered("010-1234-", 1000 + number % 9000);
    return user;
}
