// One room for a page: the direct one with somebody, or the one with a known code.

#include <algorithm>

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"

void CChannelSyncHandler::openChannel(const JsRequestContext& context, const Json::Value& request) {
    const auto refuse = [&](const char* reason) { Refuse(context, -1, reason); };
    Json::Value members = JsonGetMember(request, "members");
    if (!members.isArray() || members.empty()) return refuse("members 누락");
    const std::string ownUserId = GetOwnUserId().toStdString();
    const bool namesOwnUser = HasMember(members, ownUserId) ||
                              std::find(members.begin(), members.end(), ownUserId) != members.end();
    if (!namesOwnUser) members.append(ownUserId);

    CChatDB* store = DBMgr::GetInstance().GetChatDB();
    if (!store) return refuse("DB 없음");
    const std::string channelCode = store->FindRoomWithExactMembers(members, CChatDB::Rooms::DirectOnly);
    DebugLog(QString("[Flow]   openChannel: FindChannelByMembers → %1 (members=%2)")
                 .arg(channelCode.empty() ? "NOT FOUND" : QString::fromStdString(channelCode))
                 .arg(members.size()));
    if (channelCode.empty()) {  // it is made with the first chat
        Json::Value pending;
        pending["channelCode"] = "";
        pending["members"] = members;
        pending["pending"] = true;
        return Answer(context, pending);
    }
    const auto room = BuildChannelJson(QString::fromStdString(channelCode));
    room ? Answer(context, *room) : refuse("채널 정보 없음");
}

void CChannelSyncHandler::getChannel(const JsRequestContext& context, const Json::Value& request) {
    const QString channelCode = JsonGetCString(request, "channelCode");
    const QString details = " ch=" + channelCode + " cb=" + context.callbackId;
    if (channelCode.isEmpty()) {
        DebugLog("[EmptyDM] getChannel REJECT: channelCode 누락 (cb=" + context.callbackId + ")");
        return Refuse(context, -1, "channelCode 누락");
    }
    DebugLog("[EmptyDM] getChannel ← React" + details);
    if (const auto room = BuildChannelJson(channelCode)) {
        DebugLog(QString("[Flow] → JS      getChannel resolve (ch=%1, members=%2, cb=%3)")
                     .arg(channelCode)
                     .arg((*room)["memberCount"].asInt())
                     .arg(context.callbackId));
        return Answer(context, *room);
    }

    DebugLog("[EmptyDM] getChannel miss → 서버 복원 시도" + details);
    RestoreChannelFromServer(channelCode, [this, context, channelCode, details](bool ok) {
        const auto room = ok ? BuildChannelJson(channelCode) : std::nullopt;
        if (room) {
            DebugLog("[EmptyDM] getChannel resolve(서버 복원)" + details);
            return Answer(context, *room);
        }
        DebugLog("[EmptyDM] getChannel REJECT: 채널 정보 없음(서버 복원 실패) ch=" + channelCode +
                 " → React ADD_CHANNEL skip 됨");
        Refuse(context, -1, "채널 정보 없음");
    });
}
