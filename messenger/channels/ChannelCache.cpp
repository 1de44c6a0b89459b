#include "messenger/channels/ChannelCache.h"

#include <algorithm>
#include <atomic>
#include <unordered_set>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/store/ChatDB.h"
#include "platform/UiThread.h"

namespace {

constexpr char kPassingMember[] = "state";  // says something of one reply or event, not of the room

// Whether this member tells what a room is.
bool IsChannelIdentityKey(const std::string& member) {
    return member == "channelType" || member == "masterChannelName" || member == "masterUserId";
}

bool IsNullOrEmptyString(const Json::Value& value) {
    return value.isNull() || (value.isString() && value.asString().empty());
}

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

std::vector<std::string> GetUserIds(const Json::Value& members) {
    std::vector<std::string> userIds;
    for (const Json::Value& member : members) {
        std::string userId = JsonGetString(member, "userId");
        if (!userId.empty()) userIds.push_back(std::move(userId));
    }
    return userIds;
}

bool IsRoomGone(int errorCode) {
    return errorCode == 100001 || errorCode == 100004;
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
    const bool isNew = !channels_.contains(channelCode);
    OpenRoom(channelCode);
    for (const std::string& member : channel.getMemberNames()) {
        if (member == kPassingMember) continue;
        const Json::Value& value = channel[member];
        const bool saysNothing = isNew ? value.isNull() : IsNullOrEmptyString(value);
        if (IsChannelIdentityKey(member) && saysNothing) continue;
        Json::Value& known = ChangeMember(channelCode, member);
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
        const Changes& changes = changes_[channelCode];
        if (changes.erased > revision) continue;

        channel.removeMember(kPassingMember);
        const Json::Value* known = Find(channelCode);
        for (const auto& [member, changed] : changes.members) {
            if (changed <= revision) continue;
            if (known && known->isMember(member)) {
                channel[member] = (*known)[member];
            } else {
                channel.removeMember(member);
            }
        }
        channels_[channelCode] = std::make_shared<Json::Value>(std::move(channel));
    }
}

bool CChannelCache::HasChangedSince(int revision, const QString& channelCode,
                                    const std::string& member) const {
    const auto changes = changes_.find(channelCode);
    if (changes == changes_.end()) return false;
    const auto changed = changes->second.members.find(member);
    return changed != changes->second.members.end() && changed->second > revision;
}

const Json::Value* CChannelCache::Find(const QString& channelCode) const {
    ExpectUiThread();
    const auto channel = channels_.find(channelCode);
    return channel == channels_.end() ? nullptr : channel->second.get();
}

int CChannelCache::GetMemberCount(const QString& channelCode) const {
    const Json::Value* room = Find(channelCode);
    if (!room) return 0;
    const Json::Value& members = JsonGetMember(*room, "members");
    return members.isArray() ? static_cast<int>(members.size()) : 0;
}

bool CChannelCache::IsOnlyHere(const QString& channelCode, int errorCode) const {
    const Json::Value* room = Find(channelCode);
    return room && IsRoomGone(errorCode) && JsonGetBool(JsonGetMember(*room, "additional"), "isImported");
}

CChannelCache::Rooms CChannelCache::GetChannels() const {
    ExpectUiThread();
    return {channels_.begin(), channels_.end()};
}

// To be changed. Makes it when it isn't known.
Json::Value& CChannelCache::OpenRoom(const QString& channelCode) {
    std::shared_ptr<Json::Value>& room = channels_[channelCode];
    if (!room) {
        room = std::make_shared<Json::Value>(Json::objectValue);
    } else if (room.use_count() > 1) {  // a job reads it
        room = std::make_shared<Json::Value>(*room);
    }
    // use_count() alone doesn't make sure that a job which has just let go of the room has read it before.
    std::atomic_thread_fence(std::memory_order_acquire);
    return *room;
}

Json::Value& CChannelCache::ChangeMember(const QString& channelCode, const std::string& member) {
    changes_[channelCode].members[member] = ++revision_;
    return OpenRoom(channelCode)[member];
}

void CChannelCache::AddMembers(const QString& channelCode, const std::vector<std::string>& userIds) {
    if (userIds.empty() || !Find(channelCode)) return;
    Json::Value& members = ChangeMember(channelCode, "members");
    if (!members.isArray()) members = Json::arrayValue;
    const std::vector<std::string> present = GetUserIds(members);
    std::unordered_set<std::string> known(present.begin(), present.end());
    for (const std::string& userId : userIds) {
        if (userId.empty() || !known.insert(userId).second) continue;
        members.append(Json::objectValue)["userId"] = userId;
    }
}

void CChannelCache::RemoveMembers(const QString& channelCode, const std::vector<std::string>& userIds) {
    const Json::Value* channel = Find(channelCode);
    if (!channel || !JsonGetMember(*channel, "members").isArray()) return;
    const std::unordered_set<std::string> gone(userIds.begin(), userIds.end());
    Json::Value rest = Json::arrayValue;
    for (const Json::Value& member : (*channel)["members"]) {
        if (!gone.contains(JsonGetString(member, "userId"))) rest.append(member);
    }
    ChangeMember(channelCode, "members") = std::move(rest);
}

void CChannelCache::SetAdditional(const QString& channelCode, const std::string& member,
                                  const Json::Value& value) {
    if (!Find(channelCode)) return;
    Json::Value& additional = ChangeMember(channelCode, "additional");
    if (!additional.isObject()) additional = Json::objectValue;
    additional[member] = value;
}

void CChannelCache::Erase(const QString& channelCode) {
    ExpectUiThread();
    channels_.erase(channelCode);
    changes_[channelCode] = {.erased = ++revision_, .members = {}};
}

void CChannelCache::ClearLastChat(const QString& channelCode) {
    if (!Find(channelCode)) return;
    ChangeMember(channelCode, "lastChatDate") = 0;
    ChangeMember(channelCode, "lastChatContents") = "";
    ChangeMember(channelCode, "unreadCount") = 0;
    ChangeMember(channelCode, "additional");
    OpenRoom(channelCode).removeMember("additional");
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
    if (!preferredTitle.isEmpty()) return preferredTitle;
    const QString ownName = JsonGetCString(*channel, "channelName");  // as the user calls it
    return ownName.isEmpty() ? JsonGetCString(*channel, "masterChannelName") : ownName;
}
