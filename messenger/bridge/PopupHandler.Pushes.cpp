// The server opens a room for the user: somebody has begun to talk to them, or wants them in a room.

#include "messenger/bridge/PopupHandler.h"
#include "messenger/bridge/ServerSession.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

// Pages don't know them.
constexpr int kOpenDmEvent = 0x02A0;
constexpr int kOpenChannelEvent = 0x02A1;

}  // namespace

bool CPopupHandler::OnPush(int commandCode, const Json::Value& body) {
    if (commandCode == kOpenDmEvent) {
        OnDmPushOpen(JsonGetCString(body, "targetId"));
    } else if (commandCode == kOpenChannelEvent) {
        OnChannelPushOpen(JsonGetCString(body, "channelCode"));
    } else {
        return false;
    }
    return true;
}

void CPopupHandler::OnDmPushOpen(const QString& targetId) {
    if (targetId.isEmpty()) return DebugLog("[Flow]   OpenDmEvent: targetId 누락 — skip");
    if (GetOwnUserId().isEmpty()) return DebugLog("[Flow]   OpenDmEvent: myId 없음 — skip");
    Json::Value request;
    request["type"] = "channel";
    request["members"] = (GetOwnUserId() + "," + targetId).toStdString();
    request["entityKey"] = ("dm_" + targetId).toStdString();
    request["displayName"] = session_.GetUserDirectory().GetDisplayName(targetId.toStdString());
    DebugLog("[Flow] ← Push OpenDmEvent (target=" + targetId + ") → DM 팝업");
    openWindow({.action = "openWindow"}, request);
}

void CPopupHandler::OnChannelPushOpen(const QString& channelCode) {
    if (channelCode.isEmpty()) return DebugLog("[Flow]   OpenChannelEvent: channelCode 누락 — skip");
    if (session_.GetChannelCache().Find(channelCode)) return OpenRoom(channelCode);
    AskStore<CChatDB>(
        GetSession(),
        [code = channelCode.toStdString()](CChatDB& store) { return store.ChannelExists(code); },
        [=, this](bool isStored) { isStored ? OpenRoom(channelCode) : FetchAndOpenRoom(channelCode); });
}

void CPopupHandler::OpenRoom(const QString& channelCode) {
    DebugLog("[Flow] ← Push OpenChannelEvent (ch=" + channelCode + ") → 팝업 오픈");
    Json::Value request;
    request["type"] = "channel";
    request["channelCode"] = channelCode.toStdString();
    openWindow({.action = "openWindow"}, request);
}

void CPopupHandler::FetchAndOpenRoom(const QString& channelCode) {
    DebugLog("[Flow] ← Push OpenChannelEvent (ch=" + channelCode + ") → 로컬 미보유, GetChannelInfo 후 오픈");
    channelSync_.FetchRoom(
        channelCode, CChannelSyncHandler::StoredMembers::AreIn, [=, this](const Json::Value& room) {
            if (room.isNull()) {
                return DebugLog("[Flow] ← Server  GetChannelInfo (OpenChannelEvent) 실패 ch=" + channelCode);
            }
            bridge_->EmitKelPush("MakeChannelEvent", room);
            OpenRoom(channelCode);
        });
}
