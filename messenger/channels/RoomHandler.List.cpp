// Rooms for the pages: the list of all, one by its code, and the one with certain members.

#include <algorithm>
#include <utility>

#include "messenger/channels/RoomAnswers.h"
#include "messenger/channels/RoomHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

// Of these members: ids, or objects with "userId".
std::shared_ptr<const CUserDirectory::Names> CollectNames(const CUserDirectory& userDirectory,
                                                          const Json::Value& members) {
    auto names = std::make_shared<CUserDirectory::Names>();
    for (const Json::Value& member : members) {
        const std::string userId = member.isString() ? member.asString() : JsonGetString(member, "userId");
        names->push_back({userId, userDirectory.GetUserName(userId)});
    }
    std::ranges::sort(*names, {}, &UserName::userId);
    return names;
}

struct DirectRoom {
    bool isStoreOpen = false;
    std::string json = {};  // empty when it can't be described
};

// It is made with the first chat.
Json::Value DescribePendingRoom(const Json::Value& members) {
    Json::Value pending;
    pending["channelCode"] = "";
    pending["members"] = members;
    pending["pending"] = true;
    return pending;
}

DirectRoom FindDirectRoom(CChatDB& store, const KnownRooms& known, const Json::Value& members) {
    const std::string channelCode = store.FindRoomWithExactMembers(members, CChatDB::Rooms::DirectOnly);
    DebugLog(QString("[Flow]   openChannel: FindChannelByMembers → %1 (members=%2)")
                 .arg(channelCode.empty() ? "NOT FOUND" : QString::fromStdString(channelCode))
                 .arg(members.size()));
    if (channelCode.empty()) return {true, JsonToUtf8(DescribePendingRoom(members))};
    const auto room = DescribeRoom(store, known, channelCode);
    return {true, room ? JsonToUtf8(*room) : ""};
}

}  // namespace

KnownRooms CRoomHandler::GetKnownRooms(std::shared_ptr<const CUserDirectory::Names> names) const {
    return {channelCache_.GetChannels(), std::move(names), GetOwnUserId().toStdString()};
}

void CRoomHandler::getChannelList(const JsRequestContext& context, const Json::Value&) {
    if (!sync_.IsChannelListReady()) return Refuse(context, -1, "channel sync not completed");
    if (const auto next = nextListRequests_.lock()) return next->push_back(context);
    WriteChannelList({context});
}

void CRoomHandler::WriteChannelList(const std::vector<JsRequestContext>& requests) {
    const auto next = std::make_shared<std::vector<JsRequestContext>>();
    nextListRequests_ = next;
    const auto answer = [=, this](const std::string& list) {
        nextListRequests_.reset();
        for (const JsRequestContext& context : requests) bridge_->ResolveRaw(context, list);
        if (!next->empty()) WriteChannelList(*next);
    };
    const auto known = std::make_shared<const KnownRooms>(GetKnownRooms(userDirectory_.GetNames()));
    using Facts = std::shared_ptr<const StoredRoomFacts>;
    AskStore<CChatDB>(
        GetSession(),
        [known](CChatDB& store) -> Facts {
            return std::make_shared<const StoredRoomFacts>(ReadStoredRoomFacts(store, *known));
        },
        [=, this](const Facts& facts) {
            // To write the list takes several times as long. Chats that come meanwhile don't wait for that.
            PostDbJobWithReply(
                GetSession(), DBQueue::Lane::General,
                [=] { return JsonToUtf8(DescribeRoomList(*known, facts ? *facts : StoredRoomFacts())); },
                answer);
        });
}

void CRoomHandler::findChannelByMembers(const JsRequestContext& context, const Json::Value& request) {
    Json::Value members = Json::arrayValue;
    for (const Json::Value& userId : JsonGetMember(request, "memberIds")) {
        if (userId.isString()) members.append(Json::objectValue)["userId"] = userId;
    }
    AskStore<CChatDB>(
        GetSession(),
        [members](CChatDB& store) { return store.FindRoomWithExactMembers(members, CChatDB::Rooms::Any); },
        [this, context](const std::string& channelCode) {
            Json::Value answer;
            answer["channelCode"] = channelCode;
            Answer(context, answer);
        });
}

void CRoomHandler::openChannel(const JsRequestContext& context, const Json::Value& request) {
    Json::Value members = JsonGetMember(request, "members");
    if (!members.isArray() || members.empty()) return Refuse(context, -1, "members 누락");
    const std::string ownUserId = GetOwnUserId().toStdString();
    const bool namesOwnUser = HasMember(members, ownUserId) ||
                              std::find(members.begin(), members.end(), ownUserId) != members.end();
    if (!namesOwnUser) members.append(ownUserId);

    AskStore<CChatDB>(
        GetSession(),
        [members, known = GetKnownRooms(CollectNames(userDirectory_, members))](CChatDB& store) {
            return FindDirectRoom(store, known, members);
        },
        [this, context](const DirectRoom& room) {
            if (!room.isStoreOpen) return Refuse(context, -1, "DB 없음");
            if (room.json.empty()) return Refuse(context, -1, "채널 정보 없음");
            bridge_->ResolveRaw(context, room.json);
        });
}

struct CRoomHandler::RoomText {
    std::string json = {};  // empty when the room isn't known here
    int memberCount = 0;
};

void CRoomHandler::ReadRoom(const QString& channelCode, std::function<void(const RoomText&)> then) {
    const Json::Value* cached = channelCache_.Find(channelCode);
    const bool hasMembers = cached && JsonGetMember(*cached, "members").isArray();
    const auto names =
        hasMembers ? CollectNames(userDirectory_, (*cached)["members"]) : userDirectory_.GetNames();
    AskStore<CChatDB>(
        GetSession(),
        [code = channelCode.toStdString(), known = GetKnownRooms(names)](CChatDB& store) {
            const auto room = DescribeRoom(store, known, code);
            return room ? RoomText{JsonToUtf8(*room), (*room)["memberCount"].asInt()} : RoomText();
        },
        std::move(then));
}

void CRoomHandler::getChannel(const JsRequestContext& context, const Json::Value& request) {
    const QString channelCode = JsonGetCString(request, "channelCode");
    const QString details = " ch=" + channelCode + " cb=" + context.callbackId;
    if (channelCode.isEmpty()) {
        DebugLog("[EmptyDM] getChannel REJECT: channelCode 누락 (cb=" + context.callbackId + ")");
        return Refuse(context, -1, "channelCode 누락");
    }
    DebugLog("[EmptyDM] getChannel ← React" + details);
    ReadRoom(channelCode, [=, this](const RoomText& room) {
        if (room.json.empty()) {
            DebugLog("[EmptyDM] getChannel miss → 서버 복원 시도" + details);
            return GetChannelFromServer(context, channelCode);
        }
        DebugLog(QString("[Flow] → JS      getChannel resolve (ch=%1, members=%2, cb=%3)")
                     .arg(channelCode)
                     .arg(room.memberCount)
                     .arg(context.callbackId));
        bridge_->ResolveRaw(context, room.json);
    });
}

void CRoomHandler::GetChannelFromServer(const JsRequestContext& context, const QString& channelCode) {
    const auto refuse = [=, this] {
        DebugLog("[EmptyDM] getChannel REJECT: 채널 정보 없음(서버 복원 실패) ch=" + channelCode +
                 " → React ADD_CHANNEL skip 됨");
        Refuse(context, -1, "채널 정보 없음");
    };
    sync_.RestoreChannelFromServer(channelCode, [=, this](bool ok) {
        if (!ok) return refuse();
        ReadRoom(channelCode, [=, this](const RoomText& room) {
            if (room.json.empty()) return refuse();
            DebugLog("[EmptyDM] getChannel resolve(서버 복원) ch=" + channelCode +
                     " cb=" + context.callbackId);
            bridge_->ResolveRaw(context, room.json);
        });
    });
}

void CRoomHandler::focusChannel(const JsRequestContext& context, const Json::Value&) {
    Answer(context);
}
