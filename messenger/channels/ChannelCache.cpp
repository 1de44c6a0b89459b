#include "messenger/channels/ChannelCache.h"

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/store/ChatDB.h"
#include "platform/UiThread.h"

namespace {

constexpr char kPassingMember[] = "state";  // says something of one reply or event, not of the room

// The other person of a direct conversation; the user, for one with oneself.
std::string FindPartner(const Json::Value& members, const std::string& ownUserId) {
    std::string partner;
    if (!members.isArray()) return partner;
    for (const Json::Value& member : members) {
        const std::string userId =
            JsonScalarToString(member.isObject() ? JsonGetMember(member, "userId") : member);
        if (userId.empty()) continue;
        partner = userId;
        if (userId != ownUserId) break;
    }
    return partner;
}

}  // namespace

bool IsDirectRoom(const Json::Value& channel) {
    return JsonGetCString(channel, "channelType").compare("DM", Qt::CaseInsensitive) == 0;
}

bool HasMember(const Json::Value& members, const std::string& userId) {
    return std::any_of(members.begin(), members.end(),
                       [&](const Json::Value& member) { return JsonGetString(member, "userId") == userId; });
}

bool IsChannelIdentityKey(const std::string& member) {
    return member == "channelType" || member == "masterChannelName" || member == "masterUserId";
}

bool IsNullOrEmptyString(const Json::Value& value) {
    return value.isNull() || (value.isString() && value.asString().empty());
}

Json::Value ReadRooms(CChatDB& store, const std::set<std::string>& channelCodes) {
    Json::Value rooms = Json::arrayValue;
    for (const std::string& channelCode : channelCodes) {
        Json::Value room = store.GetChannelJson(channelCode);
        if (room.isNull()) continue;
        room["members"] = store.GetActiveMemberIds(channelCode);
        rooms.append(std::move(room));
    }
    return rooms;
}

void CChannelCache::Merge(const QString& channelCode, const Json::Value& channel) {
    ExpectUiThread();
    if (!channel.isObject()) return;
    const auto [place, isNew] = channels_.try_emplace(channelCode, Json::objectValue);
    changes_[channelCode] = ++revision_;
    for (const std::string& member : channel.getMemberNames()) {
        if (member == kPassingMember) continue;
        const Json::Value& value = channel[member];
        const bool saysNothing = isNew ? value.isNull() : IsNullOrEmptyString(value);
        if (IsChannelIdentityKey(member) && saysNothing) continue;
        Json::Value& known = place->second[member];
        // Pins that only this machine knows.
        const Json::Value localPins = JsonGetMember(known, "localPins");
        known = value;
        if (value.isObject() && !value.isMember("localPins") && !localPins.isNull()) {
            known["localPins"] = localPins;
        }
    }
}

void CChannelCache::LoadFromArray(Json::Value channels, int revision) {
    ExpectUiThread();
    if (!channels.isArray()) return;
    for (Json::Value& channel : channels) {
        if (!JsonGetMember(channel, "channelCode").isString()) continue;
        const QString channelCode = JsonGetCString(channel, "channelCode");
        const auto known = channels_.find(channelCode);
        const auto change = changes_.find(channelCode);
        const bool hasChangedSince = change != changes_.end() && change->second > revision;
        if (hasChangedSince && known == channels_.end()) continue;

        channel.removeMember(kPassingMember);
        if (hasChangedSince) {
            for (const std::string& member : known->second.getMemberNames()) {
                channel[member] = known->second[member];
            }
        }
        channels_[channelCode] = std::move(channel);
    }
}

const Json::Value* CChannelCache::Find(const QString& channelCode) const {
    ExpectUiThread();
    const auto channel = channels_.find(channelCode);
    return channel == channels_.end() ? nullptr : &channel->second;
}

Json::Value* CChannelCache::FindToChange(const QString& channelCode) {
    ExpectUiThread();
    const auto channel = channels_.find(channelCode);
    if (channel == channels_.end()) return nullptr;
    changes_[channelCode] = ++revision_;
    return &channel->second;
}

void CChannelCache::AddMember(const QString& channelCode, const std::string& userId) {
    Json::Value* channel = userId.empty() ? nullptr : FindToChange(channelCode);
    if (!channel) return;
    Json::Value& members = (*channel)["members"];
    if (!members.isArray()) members = Json::arrayValue;
    if (!HasMember(members, userId)) members.append(Json::objectValue)["userId"] = userId;
}

void CChannelCache::RemoveMember(const QString& channelCode, const std::string& userId) {
    Json::Value* channel = FindToChange(channelCode);
    if (!channel || !JsonGetMember(*channel, "members").isArray()) return;
    Json::Value rest = Json::arrayValue;
    for (const Json::Value& member : (*channel)["members"]) {
        if (JsonGetString(member, "userId") != userId) rest.append(member);
    }
    (*channel)["members"] = rest;
}

void CChannelCache::Erase(const QString& channelCode) {
    ExpectUiThread();
    if (channels_.erase(channelCode) > 0) changes_[channelCode] = ++revision_;
}

void CChannelCache::ClearLastChat(const QString& channelCode) {
    Json::Value* channel = FindToChange(channelCode);
    if (!channel) return;
    (*channel)["lastChatDate"] = 0;
    (*channel)["lastChatContents"] = "";
    (*channel)["unreadCount"] = 0;
    channel->removeMember("additional");
}

QString CChannelCache::GetTitle(const QString& channelCode, const CUserDirectory& userDirectory,
                                const std::string& ownUserId, const QString& preferredTitle) const {
    const Json::Value* channel = Find(channelCode);
    if (!channel) return preferredTitle;
    if (JsonGetString(*channel, "channelType") == "DM") {
        const std::string partner = FindPartner(JsonGetMember(*channel, "members"), ownUserId);
        const std::string name = userDirectory.GetDisplayName(partner);
        if (!name.empty()) return Utf8StringToCString(name);
    }
    return preferredTitle.isEmpty() ? JsonGetCString(*channel, "channelName") : preferredTitle;
}
