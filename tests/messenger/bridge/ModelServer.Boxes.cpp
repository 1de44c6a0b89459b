// The user's boxes: the notes that he and his colleagues send each other, and what other systems notify him
// of. All that is told of either has the members of both: programs take those that they know.

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "platform/Clock.h"
#include "tests/messenger/bridge/ModelServer.h"

namespace {

const char* GetArrival(const ModelServer::Item& item) {
    if (!item.isNote) return "ADD";
    return item.sender == ModelServer::kUser ? "SEND" : "RECEIVE";
}

std::string GetStream(const ModelServer::Item& item) {
    return item.isNote ? "msg" : "noti";
}

std::string GetStreamOfReads(const ModelServer::Item& item) {
    return item.sender == ModelServer::kUser ? "sentread" : GetStream(item);
}

}  // namespace

Json::Value ModelServer::ServeBoxes(const std::string& device, const std::string& command,
                                    const Json::Value& request) {
    const bool isOfNotes = command.find("Message") != std::string::npos;
    if (!isOfNotes && command.find("Noti") == std::string::npos) return Json::objectValue;
    if (command == "SyncMessage") return TellEvents(request["messageEventOffset"].asInt64(), "message");
    if (command == "SyncNoti") return TellEvents(request["notiEventOffset"].asInt64(), "noti");
    now_ = std::max(now_ + 10, UnixMs());
    if (command == "SendMessage" || command == "Notification") {
        const std::string sender = isOfNotes && device != "u2" ? kUser : "u2";
        items.push_back({isOfNotes, std::to_string(++lastNumber_), sender, request["contents"], now_});
        TellOfItem(items.back(), device, isOfNotes ? KelPush::SendMessageEvent : KelPush::NotificationEvent,
                   GetArrival(items.back()));
        return Fill(R"({"messageCode":$,"dateTime":$,"syncSeq":$})",
                    {items.back().code, now_, GetLastNumber(GetStream(items.back()))});
    }
    Json::Value answer = Fill(R"({"errorCode":0,"messages":[]})");
    const std::string codes = JsonToUtf8(request);  // each command has them in a place of its own
    for (Item& item : items) {
        const bool isMeant = command == "ReadAllNoti" || codes.find('"' + item.code + '"') != codes.npos;
        if (!isMeant || item.isNote != isOfNotes || item.isGone) continue;
        if (command == "GetMessageContents") {
            answer["messages"].append(Describe(item));
        } else if (!ChangeItem(item, device, command)) {
            answer["errorCode"] = -1;
        }
    }
    return answer;
}

bool ModelServer::ChangeItem(Item& item, const std::string& device, const std::string& command) {
    const std::string person = device == kUsersPhone ? kUser : device;
    if (command.starts_with("Read") && item.sender != person) {
        item.readDate = now_;
        TellOfItem(item, device, item.isNote ? KelPush::ReadMessageEvent : KelPush::ReadNotiEvent, "READ");
    } else if (command.starts_with("Delete") && person == kUser) {  // the others keep theirs
        item.isGone = true;
        TellOfItem(item, device, item.isNote ? KelPush::DeleteMessageEvent : KelPush::DeleteNotiEvent, "DEL");
    } else if (command == "RetrieveMessage" && item.sender == person) {
        item.isGone = true;
        TellOfItem(item, device, KelPush::RetrieveMessageEvent, "RETRIEVE");
    } else {
        return false;
    }
    return true;
}

Json::Value ModelServer::Describe(const Item& item) const {
    const std::string receiver = item.sender == kUser ? "u2" : kUser;
    return Fill(
        R"({"messageCode":$,"notiCode":$,"sendUserId":$,"sendDate":$,"contents":$,"notiContents":$,
            "read":$,"readUserId":$,"readDate":$,"receivers":[{"list":[{"key":$,"readDate":$}]}]})",
        {item.code, item.code, item.sender, item.sendDate, item.contents, item.contents, item.readDate > 0,
         receiver, item.readDate, receiver, item.readDate});
}

// Whoever catches up asks for the contents of notes by themselves, and hears then who has read them.
Json::Value ModelServer::MakeEvent(const Item& item, const char* type) const {
    Json::Value described = Describe(item);
    for (const char* member : {"contents", "receivers"}) described.removeMember(member);
    return Fill(R"({"eventType":$,"eventDate":$,$:$})",
                {type, now_, item.isNote ? "message" : "noti", described});
}

void ModelServer::TellOfItem(const Item& item, const std::string& device, int push, const char* type) {
    Json::Value news = Describe(item);
    news["eventType"] = type;
    const std::string stream = type == std::string("READ") ? GetStreamOfReads(item) : GetStream(item);
    Tell(stream, "", device, push, news, MakeEvent(item, type));
}

// What isn't listed is gone.
void ModelServer::TellWholeBox(const std::string& stream, Json::Value& whole) const {
    for (const Item& item : items) {
        if (item.isGone) continue;
        if (stream == GetStream(item)) whole["items"].append(MakeEvent(item, GetArrival(item)));
        const bool isRead = item.readDate > 0 && stream == GetStreamOfReads(item);
        if (isRead) whole["reads"].append(MakeEvent(item, "READ"));
    }
}
