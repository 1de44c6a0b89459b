// What the events of a page of the room list change in the channel cache.

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"

namespace {

// An array, possibly empty.
const Json::Value& GetListedMembers(const Json::Value& event) {
    static const Json::Value kNone = Json::arrayValue;
    const Json::Value& members = JsonGetMember(event, "channelMembers");
    return members.isArray() ? members : kNone;
}

// An event that makes a room or brings members names it as it was made, any other as the user calls it.
void MergeEventChannel(const Json::Value& channel, const char* nameMember, Json::Value& room) {
    for (const std::string& member : channel.getMemberNames()) {
        if (member == "members" || member == "state") continue;
        const std::string target = member == "channelName" ? nameMember : member;
        const Json::Value& value = channel[member];
        if (!IsChannelIdentityKey(target) || !IsNullOrEmptyString(value)) room[target] = value;
    }
}

void BuildChannelFromEvent(const Json::Value& event, Json::Value& room) {
    const Json::Value& channel = JsonGetMember(event, "channel");
    room["channelCode"] = JsonGetString(channel, "channelCode");
    room["channelName"] = "";
    room["masterChannelName"] = JsonGetString(channel, "channelName");
    room["channelType"] = JsonGetString(channel, "channelType");
    room["masterUserId"] = JsonGetString(channel, "sendUserId");
    room["additional"] = JsonGetMember(channel, "additional");
    if (!GetListedMembers(event).empty()) room["members"] = GetListedMembers(event);
}

void AddEventMembers(const Json::Value& event, Json::Value& room) {
    Json::Value& members = room["members"];
    if (!members.isArray()) members = Json::arrayValue;
    std::map<std::string, const Json::Value*> newcomers;
    for (const Json::Value& member : GetListedMembers(event)) {
        const std::string userId = JsonGetString(member, "userId");
        if (!userId.empty() && !HasMember(members, userId)) newcomers.emplace(userId, &member);
    }
    for (const auto& [userId, member] : newcomers) members.append(*member);
}

void RemoveEventMembers(const Json::Value& event, Json::Value& room) {
    const Json::Value& members = JsonGetMember(room, "members");
    if (!members.isArray()) return;
    Json::Value rest = Json::arrayValue;
    for (const Json::Value& member : members) {
        const std::string userId = JsonGetString(member, "userId");
        if (userId.empty() || !HasMember(GetListedMembers(event), userId)) rest.append(member);
    }
    room["members"] = rest;
}

void FillMembersIfEmpty(const Json::Value& event, Json::Value& room) {
    const Json::Value& members = JsonGetMember(room, "members");
    const bool isEmpty = !members.isArray() || members.empty();
    if (isEmpty && !GetListedMembers(event).empty()) room["members"] = GetListedMembers(event);
}

void ApplyEventToRoom(const std::string& type, const Json::Value& event, Json::Value& room) {
    const Json::Value& channel = JsonGetMember(event, "channel");
    if (type == "MAKE_CHANNEL") {
        BuildChannelFromEvent(event, room);
    } else if (type == "ADD_MEMBER") {
        MergeEventChannel(channel, "masterChannelName", room);
        AddEventMembers(event, room);
    } else if (type == "REMOVE_MEMBER") {
        RemoveEventMembers(event, room);
    } else {
        if (type == "MOD_CHANNEL" || type == "SET_CHANNEL") MergeEventChannel(channel, "channelName", room);
        FillMembersIfEmpty(event, room);
    }
}

}  // namespace

void CChannelSyncHandler::ApplyChannelEvents(const Json::Value& events) {
    for (const Json::Value& event : events) {
        const QString channelCode = JsonGetCString(JsonGetMember(event, "channel"), "channelCode");
        const std::string type = JsonGetString(event, "eventType");
        const Json::Value* known = channelCache_.Find(channelCode);
        const bool makesKnown = type == "MAKE_CHANNEL" || type == "ADD_MEMBER";
        if (channelCode.isEmpty() || (!known && !makesKnown)) continue;
        Json::Value room = known ? *known : Json::Value(Json::objectValue);
        ApplyEventToRoom(type, event, room);
        channelCache_.Merge(channelCode, room);
    }
}

void CChannelSyncHandler::ApplyOwnMembership(const Json::Value& events) {
    const std::string ownUserId = GetOwnUserId().toStdString();
    for (const Json::Value& event : events) {
        const QString channelCode = QString::fromStdString(ChannelCodeOfEvent(event));
        const std::string type = JsonGetString(event, "eventType");
        if (type == "ADD_MEMBER" && HasMember(GetListedMembers(event), ownUserId)) {
            channelCache_.ClearLastChat(channelCode);
        } else if (type == "REMOVE_CHANNEL") {
            channelCache_.RemoveMember(channelCode, ownUserId);
        } else if (type == "DESTROY_CHANNEL") {
            channelCache_.Erase(channelCode);
        }
    }
}
