#include "tests/messenger/bridge/ModelServer.h"

#include <algorithm>
#include <set>

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "platform/Clock.h"

namespace {

constexpr Json::ArrayIndex kEventsOnAPage = 4;

enum Error { NotInRoom = -44, MembershipChanged = -52, NoSuchRoom = 100001, NoSuchChat = 100020 };

// What the request is about: only a room has a name of its own.
std::string GetStream(const Json::Value& request) {
    return request[request.isMember("s") ? "s" : "d"].asString();
}

Json::Value Refuse(Error error) {
    return Fill(R"({"errorCode":$})", {error});
}

}  // namespace

Json::Value Fill(std::string_view text, const std::vector<Json::Value>& values) {
    std::string json;
    auto value = values.begin();
    for (const char c : text) c == '$' ? json += JsonToUtf8(*value++) : json += c;
    return ParseJsonUtf8(json);
}

ModelServer::ModelServer(Changes changes) : changes_(changes) {
    for (const std::string code : {"r1", "r2"}) {
        for (const std::string person : {"u1", "u2", "u3"}) rooms[code].members[person] = ++now_;
        Send(code, "u2", "처음");
    }
    for (const char* command : {"SendMessage", "Notification"}) {
        ServeBoxes("u2", command, Fill(R"({"contents":"처음"})"));
    }
}

bool ModelServer::TellsNoOrder(const std::string& command) const {
    static const std::set<std::string> changes = {"ReactionChat", "PinMessage", "ReadAllNoti"};
    return changes_ == Changes::InOneRow && changes.contains(command);
}

int64_t ModelServer::GetJoined(const std::string& room) const {
    const auto& members = rooms.at(room).members;
    const auto user = members.find(kUser);
    return user == members.end() ? 0 : user->second;
}

bool ModelServer::IsSeen(const Json::Value& chat) const {
    const int64_t joined = GetJoined(chat["channelCode"].asString());
    return joined > 0 && chat["sendDate"].asInt64() >= joined;
}

bool ModelServer::IsUnread(const Json::Value& chat) const {
    const Room& room = rooms.at(chat["channelCode"].asString());
    return chat["sendDate"].asInt64() > room.readUntil && chat["sendUserId"] != kUser;
}

Json::Value ModelServer::Describe(const std::string& room) const {
    const Room& described = rooms.at(room);
    Json::Value members = Json::arrayValue;
    for (const auto& [person, since] : described.members) {
        members.append(Fill(R"({"channelCode":$,"userId":$,"registDate":$})", {room, person, since}));
    }
    return Fill(R"({"channelCode":$,"channelType":"GROUP","channelName":$,"memberCount":$,
                    "channelMemberList":$,"additional":{"pinnedMessages":$}})",
                {room, described.name, members.size(), members, described.pins});
}

Json::Value ModelServer::Serve(const std::string& person, const std::string& command,
                               const Json::Value& request) {
    if (command == "Login" || command == "RefreshToken") {
        return Fill(R"({"userId":$,"accessToken":"A","refreshToken":"R"})", {kUser});
    }
    if (command == "SyncConfig") {
        return Fill(R"({"lastSyncTime":7,"configs":{"quorvel.server.bridge.host":"kel.example",
                        "quorvel.server.bridge.port":"7443","quorvel.rest.base-url":"https://rest.example"}})");
    }
    if (command == "HI" && changes_ != Changes::InOneRow) {
        return Fill(R"({"errorCode":0,"syncSeq":{"v":1,"domains":["uch","room","msg","sentread","noti"]}})");
    }
    if (command == "SyncChannel") return TellEvents(request["channelEventOffset"].asInt64(), "channel");
    if (command == "SyncChat") return TellEvents(request["chatEventOffset"].asInt64(), "chat");
    if (command == "GetCommHeads" || command == "GetNotiHeads") return TellHeads(request);
    if (command == "GetCommDiff" || command == "GetNotiDiff") return TellDifference(request);
    if (command == "GetCommSnapshot" || command == "GetNotiSnapshot") return TellWholeStream(request);
    const std::string code = JsonGetString(request, "channelCode");
    return rooms.contains(code) ? ChangeRoom(code, person, command, request)
                                : ServeBoxes(person, command, request);
}

// ---- What people do

Json::Value ModelServer::ChangeRoom(const std::string& code, const std::string& person,
                                    const std::string& command, const Json::Value& request) {
    now_ = std::max(now_ + 10, UnixMs());
    Room& room = rooms[code];
    if (!room.members.contains(person)) return Refuse(NoSuchRoom);
    if (command == "GetChannelInfo") return Fill(R"({"channel":$})", {Describe(code)});
    if (command == "SendChat") return Send(code, person, request["contents"]);
    if (command == "ReadChat") return Read(code, person);
    for (Json::Value& chat : room.chats) {
        const bool isMeant = chat["chatCode"] == request["chatCode"] && chat["state"] != -1;
        if (isMeant) return ChangeChat(chat, person, command, request);
    }
    return Refuse(NoSuchChat);
}

Json::Value ModelServer::Send(const std::string& code, const std::string& person,
                              const Json::Value& contents) {
    const Json::Value chat = rooms[code].chats.append(Fill(
        R"({"channelCode":$,"chatCode":$,"sendUserId":$,"contents":$,"chatType":1,"sendDate":$,"state":0})",
        {code, std::to_string(++lastNumber_), person, contents, ++now_}));
    if (person == kUser) rooms[code].readUntil = now_;
    TellOfChat(person, KelPush::SendChatEvent, chat, "ADD", chat);
    return Fill(R"({"chatCode":$,"dateTime":$,"syncSeq":$})", {chat["chatCode"], now_, GetLastNumber(code)});
}

Json::Value ModelServer::Read(const std::string& code, const std::string& person) {
    if (person == kUser) rooms[code].readUntil = now_;
    TellOfChat(person, KelPush::ReadChatEvent, Fill(R"({"readUserId":$,"readDate":$})", {person, now_}),
               "READ", Fill(R"({"channelCode":$,"sendUserId":$,"sendDate":$})", {code, person, now_}));
    return Fill(R"({"dateTime":$})", {now_});
}

Json::Value ModelServer::ChangeChat(Json::Value& chat, const std::string& person, const std::string& command,
                                    const Json::Value& request) {
    const std::string code = chat["channelCode"].asString();
    Json::Value news =
        Fill(R"({"errorCode":0,"chatCode":$,"sendDate":$})", {chat["chatCode"], chat["sendDate"]});
    if (command == "PinMessage") {  // in place of the one before
        return Pin(code, person,
                   Fill(R"([{"chatCode":$,"contents":$}])", {chat["chatCode"], chat["contents"]}));
    }
    if (command == "ReactionChat") {  // the same
        news["reactions"] = chat["additional"]["reactions"] = Fill("{$:[$]}", {request["reaction"], person});
        TellOfChat(person, KelPush::ReactionChatEvent, news, "MOD", chat);
        return news;
    }
    if (chat["sendUserId"] != person) return Refuse(NoSuchChat);
    if (command == "ModChat") {
        news["contents"] = chat["contents"] = request["contents"];
        TellOfChat(person, KelPush::ModChatEvent, news, "MOD", chat);
    } else if (command == "DeleteChat") {
        const Json::Value& pins = rooms[code].pins;
        if (!pins.empty() && pins[0]["chatCode"] == chat["chatCode"]) Pin(code, person, Json::arrayValue);
        chat["state"] = -1;
        TellOfChat(person, KelPush::DeleteChatEvent, news, "DEL", chat);
    }
    return news;
}

Json::Value ModelServer::Pin(const std::string& code, const std::string& person, const Json::Value& pins) {
    rooms[code].pins = pins;
    const Json::Value news = Fill(R"({"pinnedMessages":$})", {pins});
    TellOfRoom(code, person, KelPush::PinEvent, news, "MOD_CHANNEL");
    return news;
}

void ModelServer::MoveMember(const std::string& code, const std::string& person) {
    now_ = std::max(now_ + 10, UnixMs());
    std::map<std::string, int64_t>& members = rooms[code].members;
    const bool isNew = members.emplace(person, now_).second;
    const Json::Value member = Fill(R"([{"channelCode":$,"userId":$,"registDate":$,"unregistDate":$}])",
                                    {code, person, members[person], isNew ? 0 : now_});
    const Json::Value news = Fill(R"({"users":[$],"registDate":$,"removeDate":$})", {person, now_, now_});
    TellOfRoom(code, "u2", isNew ? KelPush::AddChannelMemberEvent : KelPush::RemoveChannelMemberEvent, news,
               isNew ? "ADD_MEMBER" : "REMOVE_MEMBER", member);
    if (!isNew) members.erase(person);
}

// ---- What the user's program hears of it

void ModelServer::TellOfChat(const std::string& person, int push, const Json::Value& news, const char* event,
                             const Json::Value& chat) {
    const std::string code = chat["channelCode"].asString();
    Tell(code, code, person, push, news,
         Fill(R"({"eventType":$,"eventDate":$,"chat":$})", {event, chat["sendDate"], chat}));
}

void ModelServer::TellOfRoom(const std::string& code, const std::string& person, int push,
                             const Json::Value& news, const char* event, const Json::Value& members) {
    if (GetJoined(code) == 0) return;  // his list of rooms doesn't have it
    Tell("uch", code, person, push, news,
         Fill(R"({"eventType":$,"eventDate":$,"channel":$,"channelMembers":$})",
              {event, now_, Describe(code), members}));
}

void ModelServer::Tell(const std::string& stream, const std::string& code, const std::string& person,
                       int push, Json::Value news, Json::Value event) {
    if (!code.empty()) event["channelCode"] = news["channelCode"] = code;
    event["eventId"] = news["eventId"] = ++lastNumber_;
    events_.push_back(event);
    streams_[stream].push_back(event);
    const bool isHis = code.empty() || GetJoined(code) > 0;
    const bool hearsOfIt = person != kUser || changes_ == Changes::Numbered;
    if (!isConnected || !isHis || !hearsOfIt) return;
    news["syncSeq"] = GetLastNumber(stream);
    pushes.emplace_back(push, news);
}

// ---- Catching up with all events in one row. Who knows nothing yet gets the rooms as they are.

Json::Value ModelServer::TellEvents(int64_t known, const std::string& kind) const {
    if (known == 0 && kind == "channel") {
        return Fill(R"({"events":$,"lastEventId":$,"snapshot":true})", {TellRooms(), lastNumber_});
    }
    Json::Value page = Fill(R"({"events":[],"lastEventId":$,"hasMore":false})", {known});
    for (const Json::Value& event : events_) {
        if (event["eventId"].asInt64() <= known || !event.isMember(kind)) continue;
        page["hasMore"] = page["events"].size() == kEventsOnAPage;
        if (page["hasMore"].asBool()) break;
        page["lastEventId"] = event["eventId"];
        if (kind != "chat" || IsSeen(event["chat"])) page["events"].append(event);
    }
    return page;
}

Json::Value ModelServer::TellRooms() const {
    Json::Value events = Json::arrayValue;
    for (const auto& [code, room] : rooms) {
        if (GetJoined(code) == 0) continue;
        const Json::Value described = Describe(code);
        events.append(Fill(R"({"eventType":"MAKE_CHANNEL","eventDate":$,"channelCode":$,"channel":$,
                               "channelMembers":$})",
                           {GetJoined(code), code, described, described["channelMemberList"]}));
    }
    return events;
}

// ---- Catching up by numbers

Json::Value ModelServer::TellHeads(const Json::Value& request) {
    Json::Value heads = Fill(R"({"errorCode":0,"streams":[],"discovered":[]})");
    for (Json::Value asked : request["streams"]) {
        const std::string stream = GetStream(asked);
        const bool isCurrent = asked["seq"] == std::to_string(streams_[stream].size()) &&
                               JsonGetString(asked, "mrv") == GetMembership(stream);
        asked["status"] = isCurrent ? "CURRENT" : "BEHIND";
        heads["streams"].append(asked);
    }
    for (const auto& [code, room] : rooms) {
        if (GetJoined(code) > 0) heads["discovered"].append(Fill(R"({"s":$})", {code}));
    }
    return heads;
}

// Another one after he has left and come back.
std::string ModelServer::GetMembership(const std::string& stream) const {
    return rooms.contains(stream) ? std::to_string(GetJoined(stream)) : "";
}

Json::Value ModelServer::BeginAnswer(const Json::Value& request) const {
    const bool isIn = GetMembership(GetStream(request)) != "0";
    return Fill(R"({"errorCode":$,"g":"g","d":$,"s":$})", {isIn ? 0 : NotInRoom, request["d"], request["s"]});
}

Json::Value ModelServer::TellDifference(const Json::Value& request) {
    Json::Value page = BeginAnswer(request);
    const std::string stream = GetStream(request);
    if (page["errorCode"] != 0) return page;
    if (JsonGetString(request, "mrv") != GetMembership(stream)) return Refuse(MembershipChanged);
    page["events"] = Json::arrayValue;
    size_t number = std::stoul(request["after"].asString());
    for (; number < streams_[stream].size() && page["events"].size() < kEventsOnAPage; ++number) {
        page["events"].append(GetNumbered(stream, number));
    }
    page["coveredTo"] = Json::UInt64(number);
    page["hasMore"] = number < streams_[stream].size();
    return page;
}

Json::Value ModelServer::GetNumbered(const std::string& stream, size_t index) {
    Json::Value event = streams_[stream][index];
    if (event.isMember("chat") && !IsSeen(event["chat"])) event = Fill(R"({"gone":true})");
    event["seq"] = event["iv"] = Json::UInt64(index + 1);
    return event;
}

Json::Value ModelServer::GetLastNumber(const std::string& stream) {
    if (changes_ == Changes::InOneRow) return {};
    const Json::Value number = Json::UInt64(streams_[stream].size());
    return Fill(R"([{"d":$,"s":$,"g":"g","from":$,"to":$}])",
                {rooms.contains(stream) ? "room" : stream, stream, number, number});
}

Json::Value ModelServer::TellWholeStream(const Json::Value& request) {
    Json::Value whole = BeginAnswer(request);
    const std::string stream = GetStream(request);
    if (whole["errorCode"] != 0) return whole;
    for (const char* list : {"items", "reads", "tombstones"}) whole[list] = Json::arrayValue;
    if (stream == "uch") {
        whole["items"] = TellRooms();
        for (const auto& [code, room] : rooms) {
            whole["reads"].append(Fill(R"({"channelCode":$,"offsetDate":$})", {code, room.readUntil}));
        }
    } else if (!rooms.contains(stream)) {
        TellWholeBox(stream, whole);
    } else {
        for (const Json::Value& chat : rooms[stream].chats) {
            if (!IsSeen(chat)) continue;
            const bool isDeleted = chat["state"] == -1;
            whole[isDeleted ? "tombstones" : "items"].append(
                Fill(R"({"eventType":$,"eventDate":$,"chat":$})",
                     {isDeleted ? "DEL" : "ADD", chat["sendDate"], chat}));
        }
        whole["reads"].append(
            Fill(R"({"eventType":"READ","chat":{"channelCode":$,"sendUserId":$,"sendDate":$}})",
                 {stream, kUser, rooms[stream].readUntil}));
    }
    whole["baseSeq"] = Json::UInt64(streams_[stream].size());
    whole["authoritativeFrom"] = Json::Int64(rooms.contains(stream) ? GetJoined(stream) : 1);
    whole["mrv"] = GetMembership(stream);
    whole["complete"] = true;
    return whole;
}
