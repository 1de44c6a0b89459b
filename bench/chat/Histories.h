// Made-up rooms with their chats, as the server sends them.
#pragma once

#include <json/value.h>

#include <QString>
#include <string>

constexpr char kOwnUser[] = "me";
constexpr int64_t kFounded = 1'700'000'000'000;

// As texts they have the order of their numbers.
inline std::string MakeCode(const char* prefix, int number) {
    return QString("%1%2").arg(prefix).arg(number, 17, 10, QChar('0')).toStdString();
}

// The event by which a room is listed.
inline Json::Value MakeRoomEvent(int room) {
    const std::string code = MakeCode("CH", room);
    Json::Value event;
    event["channelCode"] = code;
    event["eventType"] = "MAKE_CHANNEL";
    event["eventId"] = room + 1;
    event["eventDate"] = Json::Int64(kFounded);
    event["channel"]["channelCode"] = code;
    event["channel"]["channelType"] = "GROUP";
    event["channel"]["channelName"] = "주간 회의 " + std::to_string(room);
    event["channel"]["sendUserId"] = kOwnUser;
    for (const char* userId : {kOwnUser, "kim", "lee", "park"}) {
        Json::Value& member = event["channelMembers"].append(Json::objectValue);
        member["channelCode"] = code;
        member["userId"] = userId;
        member["registDate"] = Json::Int64(kFounded);
        member["unregistDate"] = 0;
    }
    return event;
}

// The number counts the chats of all rooms, by time.
inline Json::Value MakeChat(int number, int room) {
    Json::Value chat;
    chat["channelCode"] = MakeCode("CH", room);
    chat["chatCode"] = MakeCode("CT", number);
    chat["sendUserId"] = number % 3 ? "lee" : "kim";
    chat["contents"] =
        std::to_string(number) + "번째 메시지입니다. 회의는 오후 세 시에 본관 4층에서 시작합니다.";
    chat["sendDate"] = Json::Int64(kFounded + (number + 1) * 1000LL);
    chat["chatType"] = 1;
    return chat;
}

inline Json::Value MakeChatEvent(int number, int room) {
    Json::Value event;
    event["eventType"] = "ADD";
    event["eventId"] = number + 1;
    event["chat"] = MakeChat(number, room);
    event["eventDate"] = event["chat"]["sendDate"];
    return event;
}
