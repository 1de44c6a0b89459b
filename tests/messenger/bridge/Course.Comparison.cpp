// What the server has, and what the pages show. Deleted chats are left out: a program that learns of one only
// after its end has no place for it, and its badge doesn't count it.

#include <algorithm>
#include <map>

#include "messenger/common/Json.h"
#include "messenger/store/MessageJson.h"
#include "tests/messenger/bridge/Course.h"

namespace {

using Lines = std::vector<std::string>;

std::string ListDifferences(const Lines& expected, const Lines& shown) {
    std::string difference;
    for (size_t i = 0; i < std::max(expected.size(), shown.size()); ++i) {
        const std::string has = i < expected.size() ? expected[i] : "";
        const std::string shows = i < shown.size() ? shown[i] : "";
        if (has != shows) difference += "  server " + has + "\n  pages  " + shows + "\n";
    }
    return difference;
}

std::string DescribeRoom(const Json::Value& room, const std::set<std::string>& ownPins, int unread) {
    std::set<std::string> members;
    for (const Json::Value& member : room["channelMemberList"]) members.insert(member["userId"].asString());
    std::string text = room["channelCode"].asString() + " unread " + std::to_string(unread) + " members";
    for (const std::string& member : members) text += " " + member;
    text += " pins";
    for (const Json::Value& pin : room["additional"]["pinnedMessages"]) {
        text += " " + pin["chatCode"].asString();
    }
    text += " own pins";
    for (const std::string& pin : ownPins) text += " " + pin;
    return text;
}

std::string DescribeChat(const Json::Value& chat) {
    return chat["channelCode"].asString() + " " + chat["chatCode"].asString() + " " +
           chat["contents"].asString() + " " + JsonToUtf8(JsonGetMember(chat["additional"], "reactions"));
}

std::string DescribeItem(const Json::Value& code, const Json::Value& contents, bool isRead) {
    return code.asString() + " " + contents.asString() + (isRead ? " read" : "");
}

}  // namespace

std::string Course::Compare() {
    return ListDifferences(DescribeServer(), DescribePages()) +
           ListDifferences(DescribeServersBoxes(), DescribeShownBoxes());
}

Course::Lines Course::DescribeServer() {
    Lines lines;
    for (const auto& [code, room] : server_.rooms) {
        if (server_.GetJoined(code) == 0) continue;
        Lines chats;
        std::set<std::string> ownPins;
        int unread = 0;
        for (const Json::Value& chat : room.chats) {
            if (!server_.IsSeen(chat) || chat["state"] == -1) continue;
            if (ownPins_.contains(chat["chatCode"].asString())) ownPins.insert(chat["chatCode"].asString());
            unread += server_.IsUnread(chat);
            chats.push_back(DescribeChat(chat));
        }
        lines.push_back(DescribeRoom(server_.Describe(code), ownPins, unread));
        lines.insert(lines.end(), chats.begin(), chats.end());
    }
    return lines;
}

Course::Lines Course::DescribePages() {
    std::map<std::string, int> unread;
    const Json::Value summaries = program_->Ask(Fill(R"({"action":"getChannelSummaries"})"));
    for (const Json::Value& room : summaries["channels"]) {
        unread[room["channelCode"].asString()] = room["unreadCount"].asInt();
    }
    std::map<std::string, Lines> rooms;
    const Json::Value list = program_->Ask(Fill(R"({"action":"getChannelList"})"));
    for (const Json::Value& room : list["channels"]) {
        const std::string code = room["channelCode"].asString();
        std::set<std::string> ownPins;
        for (const Json::Value& pin : room["additional"]["localPins"]) {
            ownPins.insert(pin["chatCode"].asString());
        }
        Lines& lines = rooms[code];
        const Json::Value answer =
            program_->Ask(Fill(R"({"action":"getChatList","channelCode":$,"limit":1000})", {code}));
        for (const Json::Value& chat : answer["chats"]) {  // the newest first
            if (chat["state"] != -1) {
                lines.push_back(DescribeChat(chat));
            } else if (server_.IsUnread(chat)) {
                --unread[code];
            }
        }
        lines.push_back(DescribeRoom(room, ownPins, unread[code]));
        std::ranges::reverse(lines);
    }
    Lines all;
    for (const auto& [code, lines] : rooms) all.insert(all.end(), lines.begin(), lines.end());
    return all;
}

Course::Lines Course::DescribeServersBoxes() const {
    Lines lines;
    for (const ModelServer::Item& item : server_.items) {
        if (!item.isGone) lines.push_back(DescribeItem(item.code, item.contents, item.readDate > 0));
    }
    return lines;
}

Course::Lines Course::DescribeShownBoxes() {
    Lines lines;
    const Json::Value notes = program_->Ask(Fill(R"({"action":"syncMessage"})"));
    for (const Json::Value& note : notes["messages"]) {
        const int state = note["state"].asInt();
        const Json::Value receivers = ParseJsonUtf8(note["receivers"].asString());
        const bool isRead = note["sendUserId"] == ModelServer::kUser
                                ? receivers[0]["list"][0]["readDate"].asInt64() > 0
                                : (state & kMessageRead) != 0;
        if (state & kMessageRetrieved) continue;
        lines.push_back(DescribeItem(note["messageCode"], note["contents"], isRead));
    }
    const Json::Value others = program_->Ask(Fill(R"({"action":"loadMoreNotis","limit":200})"));
    for (const Json::Value& other : others["notis"]) {
        lines.push_back(DescribeItem(other["notiCode"], other["notiContents"], other["read"] == 1));
    }
    std::ranges::sort(lines);
    return lines;
}
