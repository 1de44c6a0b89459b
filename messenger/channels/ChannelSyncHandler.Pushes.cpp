// What the server tells of rooms while the user is signed in: first into the cache, which the pages read when
// they hear of it, then into the store.

#include <algorithm>

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/sync/SyncSeqTransaction.h"

namespace {

// Some pushes carry the room in an object of its own.
const Json::Value& GetPushedRoom(int commandCode, const Json::Value& body) {
    const bool mayHaveOwn = commandCode == KelPush::MakeChannelEvent ||
                            commandCode == KelPush::DestroyChannelEvent ||
                            commandCode == KelPush::ModChannelEvent;
    const Json::Value& room = JsonGetMember(body, "vo");
    return mayHaveOwn && room.isObject() ? room : body;
}

// A destroyed room has nothing to describe: it may be named beside the object alone.
std::string GetPushedCode(int commandCode, const Json::Value& body) {
    const std::string channelCode = JsonGetString(GetPushedRoom(commandCode, body), "channelCode");
    const bool isDestroyed = commandCode == KelPush::DestroyChannelEvent;
    return isDestroyed && channelCode.empty() ? JsonGetString(body, "channelCode") : channelCode;
}

// What a push says of the room itself. `nameMember`: a push that makes a room or brings members names it as
// it was made ("masterChannelName"), any other as the user calls it ("channelName").
Json::Value DescribeRoom(const Json::Value& room, const char* nameMember) {
    Json::Value description = room;
    for (const char* member : {"members", "users", "channelName"}) description.removeMember(member);
    const Json::Value& name = JsonGetMember(room, "channelName");
    if (name.isString()) description[nameMember] = name;
    return description;
}

// "users" has ids, or objects that also say since when they are in the room.
Json::Value ReadUsers(const Json::Value& room) {
    Json::Value members = Json::arrayValue;
    const Json::Value& users = JsonGetMember(room, "users");
    if (!users.isArray()) return members;
    for (const Json::Value& user : users) {
        const std::string userId = user.isString() ? user.asString() : JsonGetString(user, "userId");
        if (userId.empty()) continue;
        Json::Value& member = members.append(Json::objectValue);
        member["userId"] = userId;
        member["channelCode"] = JsonGetString(room, "channelCode");
        member["registDate"] = Json::Int64(JsonGetInt64(user, "actDate", JsonGetInt64(room, "registDate")));
        member["unregistDate"] = 0;
    }
    return members;
}

auto SetFlag(const std::string& channelCode, int bit, bool isSet) {
    return [=](CChatDB& store) {
        store.SetChannelStateBits(channelCode, bit, isSet ? CChatDB::Bits::Set : CChatDB::Bits::Clear);
    };
}

// When the change was made.
const char* GetDateMember(int commandCode) {
    switch (commandCode) {
        case KelPush::MakeChannelEvent:
        case KelPush::AddChannelMemberEvent:
            return "registDate";
        case KelPush::RemoveChannelMemberEvent:
        case KelPush::RemoveChannelEvent:
            return "removeDate";
        case KelPush::DestroyChannelEvent:
            return "destroyDate";
        case KelPush::SetChannelEvent:
            return "lastModifiedDate";
        case KelPush::FavoriteChannelEvent:
            return "sendDate";
        default:
            return "modDate";
    }
}

}  // namespace

bool CChannelSyncHandler::OnPush(int commandCode, const Json::Value& body) {
    const Json::Value& room = GetPushedRoom(commandCode, body);
    const std::string channelCode = GetPushedCode(commandCode, body);
    if (channelCode.empty()) return false;
    const QString code = QString::fromStdString(channelCode);
    const bool isCached = channelCache_.Find(code);
    switch (commandCode) {
        case KelPush::PinEvent:
        case KelPush::UnpinEvent:
            OnPinPush(channelCode, JsonGetMember(body, "pinnedMessages"));
            break;
        case KelPush::MakeChannelEvent:
            OnMakeChannelPush(channelCode, room);
            break;
        case KelPush::AddChannelMemberEvent:
            OnAddMemberPush(channelCode, body);
            break;
        case KelPush::RemoveChannelMemberEvent:
            RemoveChannelLocally(channelCode, GetUserIds(ReadUsers(body)), JsonGetInt64(body, "removeDate"));
            break;
        case KelPush::RemoveChannelEvent:
            RemoveChannelLocally(channelCode, {GetOwnUserId().toStdString()},
                                 JsonGetInt64(body, "removeDate", JsonGetInt64(body, "eventDate")));
            break;
        case KelPush::DestroyChannelEvent:
            channelCache_.Erase(code);
            PostStoreJob<CChatDB>([channelCode](CChatDB& store) { store.DeleteChannelCascade(channelCode); });
            break;
        case KelPush::ModChannelEvent:
        case KelPush::SetChannelEvent:
            OnModChannelPush(channelCode, room, JsonGetMember(body, "channelMembers"));
            break;
        case KelPush::MuteChannelEvent:
            PostStoreJob<CChatDB>(SetFlag(channelCode, CChatDB::kChannelMuted, JsonGetBool(body, "mute")));
            break;
        case KelPush::FavoriteChannelEvent:
            PostStoreJob<CChatDB>(
                SetFlag(channelCode, CChatDB::kChannelFavorite, JsonGetBool(body, "favorite")));
            break;
        default:
            return false;
    }
    // A page of the list that the server took before would set the room back.
    if (channelRun_ && syncsTheOrdinaryWay_) asksOnceMore_ = true;
    RecordChannelPushEvent(commandCode, body);
    if (!isCached) LoadStoredRoom(channelCode);
    return true;
}

void CChannelSyncHandler::LoadStoredRoom(const std::string& channelCode) {
    AskStore<CChatDB>(
        GetSession(), [channelCode](CChatDB& store) { return ReadRooms(store, {channelCode}); },
        [this, revision = channelCache_.GetRevision()](const Json::Value& rooms) {
            channelCache_.LoadFromArray(rooms, revision);
        });
}

void CChannelSyncHandler::OnPinPush(const std::string& channelCode, const Json::Value& pins) {
    const Json::Value pinnedMessages = pins.isNull() ? Json::Value(Json::arrayValue) : pins;
    channelCache_.SetAdditional(QString::fromStdString(channelCode), "pinnedMessages", pinnedMessages);
    PostStoreJob<CChatDB>([=](CChatDB& store) {
        store.SetChannelAdditionalMember(channelCode, "pinnedMessages", pinnedMessages);
    });
}

void CChannelSyncHandler::OnMakeChannelPush(const std::string& channelCode, const Json::Value& room) {
    Json::Value description = DescribeRoom(room, "masterChannelName");
    const std::string maker = JsonGetString(room, "sendUserId");
    if (!maker.empty()) description["masterUserId"] = maker;
    const Json::Value members = ReadUsers(room);
    if (!members.empty()) description["members"] = members;
    channelCache_.Merge(QString::fromStdString(channelCode), description);
    CountAsListed(channelCode);
    LookUpStoredRoom(channelCode, [this, channelCode](bool isStored) {
        if (!isStored) FetchPushedRoom(channelCode);
    });
}

void CChannelSyncHandler::OnAddMemberPush(const std::string& channelCode, const Json::Value& body) {
    const QString code = QString::fromStdString(channelCode);
    const std::string ownUserId = GetOwnUserId().toStdString();
    const Json::Value users = ReadUsers(body);
    const Json::Value& allMembers = JsonGetMember(body, "channelMembers");
    const bool hasAll = allMembers.isArray() && !allMembers.empty();
    const bool bringsUs = HasMember(users, ownUserId);

    if (bringsUs) channelCache_.ClearLastChat(code);
    if (bringsUs || channelCache_.Find(code)) {
        Json::Value change = DescribeRoom(body, "masterChannelName");
        if (hasAll) change["members"] = allMembers;
        channelCache_.Merge(code, change);
        channelCache_.AddMembers(code, GetUserIds(users));
    }
    const Json::Value& newMembers = hasAll ? allMembers : users;
    SubscribeMembers(newMembers);
    PostStoreJob<CChatDB>([=](CChatDB& store) {
        for (const Json::Value& user : users) {
            if (user["userId"] != ownUserId) continue;
            const bool isNews = store.RejoinRoom(channelCode, ownUserId, user["registDate"].asInt64());
            if (isNews) DiscardRoomCursors(store, {channelCode});
        }
        // Coming back has cleared it.
        if (bringsUs && body.isMember("additional"))
            store.SetChannelAdditional(channelCode, body["additional"]);
        for (const Json::Value& member : newMembers) {
            const std::string userId = JsonGetString(member, "userId");
            if (userId.empty() || (bringsUs && userId == ownUserId)) continue;
            store.AddMember(channelCode, userId, JsonGetInt64(member, "registDate"));
        }
    });
    if (!bringsUs) return;

    CountAsListed(channelCode);
    LookUpStoredRoom(channelCode, [=, this, isWhole = body.isMember("additional")](bool isStored) {
        if (isStored) FetchRosterOf(channelCode);
        if (!isStored || !isWhole) FetchPushedRoom(channelCode);  // or its pins would be missing
    });
}

void CChannelSyncHandler::AddMembersLocally(const std::string& channelCode, const Json::Value& users) {
    const std::vector<std::string> userIds = GetUserIds(users);
    channelCache_.AddMembers(QString::fromStdString(channelCode), userIds);
    SubscribeMembers(users);
    PostStoreJob<CChatDB>([=](CChatDB& store) {
        for (const std::string& userId : userIds) store.AddMember(channelCode, userId, 0);
    });
}

void CChannelSyncHandler::RemoveChannelLocally(const std::string& channelCode,
                                               const std::vector<std::string>& userIds, int64_t dateTime) {
    if (channelCode.empty() || userIds.empty()) return;
    const QString code = QString::fromStdString(channelCode);
    const std::string ownUserId = GetOwnUserId().toStdString();
    channelCache_.RemoveMembers(code, userIds);
    if (std::ranges::find(userIds, ownUserId) != userIds.end()) channelCache_.ClearLastChat(code);
    PostStoreJob<CChatDB>([=](CChatDB& store) {
        for (const std::string& userId : userIds) {
            userId == ownUserId ? store.UpsertMember(channelCode, userId, dateTime)
                                : store.SetMemberLeft(channelCode, userId);
        }
    });
}

void CChannelSyncHandler::OnModChannelPush(const std::string& channelCode, const Json::Value& room,
                                           const Json::Value& allMembers) {
    const QString code = QString::fromStdString(channelCode);
    if (channelCache_.Find(code)) {
        Json::Value change = DescribeRoom(room, "channelName");
        if (allMembers.isArray() && !allMembers.empty()) change["members"] = allMembers;
        channelCache_.Merge(code, change);
    }
    PostStoreJob<CChatDB>([=](CChatDB& store) {
        const Json::Value& name = JsonGetMember(room, "channelName");
        if (room.isMember("additional")) store.SetChannelAdditional(channelCode, room["additional"]);
        if (name.isString()) store.SetChannelName(channelCode, name.asString());
    });
}

void CChannelSyncHandler::LookUpStoredRoom(const std::string& channelCode,
                                           std::function<void(bool isStored)> then) {
    AskStore<CChatDB>(
        GetSession(), [channelCode](CChatDB& store) { return store.ChannelExists(channelCode); },
        std::move(then));
}

void CChannelSyncHandler::FetchPushedRoom(const std::string& channelCode) {
    const QString code = QString::fromStdString(channelCode);
    RestoreChannelFromServer(code, [this, code](bool ok) { ok ? ShowNewRoom(code) : OnRoomNotFetched(); });
}

void CChannelSyncHandler::ShowNewRoom(const QString& channelCode) {
    channelCache_.AddMembers(channelCode, {GetOwnUserId().toStdString()});
    const Json::Value& room = *channelCache_.Find(channelCode);
    SubscribeMembers(JsonGetMember(room, "members"));
    bridge_->EmitKelPush("MakeChannelEvent", room);
}

// The user was away from a room that is stored: others have come and gone meanwhile.
void CChannelSyncHandler::FetchRosterOf(const std::string& channelCode) {
    AskStore<CChatDB>(
        GetSession(), [channelCode](CChatDB& store) { return store.MarkRosterPending(channelCode); },
        [this, channelCode](bool isMarked) {
            DebugLog(QString("[RosterFill] 접속 중 재초대 ch=%1 — 표식=%2")
                         .arg(QString::fromStdString(channelCode))
                         .arg(isMarked));
            if (isMarked) rosterFill_.Start(*router_, RosterFill::Scope::MarkedRooms);
        });
}

void CChannelSyncHandler::RecordChannelPushEvent(int commandCode, const Json::Value& body) {
    const Json::Value& room = GetPushedRoom(commandCode, body);
    const auto getNumber = [&](const char* member) {
        const int64_t number = JsonGetInt64(body, member);
        return number > 0 ? number : JsonGetInt64(room, member);
    };
    const int64_t changed = getNumber(GetDateMember(commandCode));
    const int64_t date = changed > 0 ? changed : JsonGetInt64(body, "sendDate");
    const std::string sender = JsonGetString(body, "sendUserId", JsonGetString(room, "sendUserId"));
    PostStoreJob<CChatDB>(
        [=, eventId = getNumber("eventId"), channelCode = GetPushedCode(commandCode, body)](CChatDB& store) {
            const char* name = GetPushEventName(static_cast<uint16_t>(commandCode));
            store.InsertChatEventIfAbsent(eventId, name, channelCode, "", sender, date);
        });
}
