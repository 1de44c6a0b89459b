#include "messenger/channels/ChannelCache.h"

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"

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

bool IsChannelIdentityKey(const std::string& member) {
    return member == "channelType" || member == "masterChannelName" || member == "masterUserId";
}

bool IsNullOrEmptyString(const Json::Value& value) {
    return value.isNull() || (value.isString() && value.asString().empty());
}

void CChannelCache::Merge(const QString& channelCode, const Json::Value& channel) {
    if (!channel.isObject()) return;
    const auto [place, isNew] = channels_.try_emplace(channelCode, Json::objectValue);
    for (const std::string& member : channel.getMemberNames()) {
        if (member == kPassingMember) continue;
        const Json::Value& value = channel[member];
        const bool saysNothing = isNew ? value.isNull() : IsNullOrEmptyString(value);
        if (!IsChannelIdentityKey(member) || !saysNothing) place->second[member] = value;
    }
}

void CChannelCache::LoadFromArray(const Json::Value& channels) {
    if (!channels.isArray()) return;
    for (const Json::Value& channel : channels) {
        if (!JsonGetMember(channel, "channelCode").isString()) continue;
        Json::Value& stored = channels_[JsonGetCString(channel, "channelCode")];
        stored = channel;
        stored.removeMember(kPassingMember);
    }
}

const Json::Value* CChannelCache::Find(const QString& channelCode) const {
    const auto channel = channels_.find(channelCode);
    return channel == channels_.end() ? nullptr : &channel->second;
}

Json::Value CChannelCache::ToArray() const {
    Json::Value all(Json::arrayValue);
    for (const auto& [code, channel] : channels_) all.append(channel);
    return all;
}

void CChannelCache::AddMember(const QString& channelCode, const std::string& userId) {
    const auto channel = channels_.find(channelCode);
    if (userId.empty() || channel == channels_.end()) return;
    Json::Value& members = channel->second["members"];
    if (!members.isArray()) members = Json::arrayValue;
    const bool isThere = std::any_of(members.begin(), members.end(), [&](const Json::Value& member) {
        return JsonGetString(member, "userId") == userId;
    });
    if (!isThere) members.append(Json::objectValue)["userId"] = userId;
}

void CChannelCache::ClearLastChat(const QString& channelCode) {
    const auto channel = channels_.find(channelCode);
    if (channel == channels_.end()) return;
    channel->second["lastChatDate"] = 0;
    channel->second["lastChatContents"] = "";
    channel->second["unreadCount"] = 0;
    channel->second.removeMember("additional");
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
