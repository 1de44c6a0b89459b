#include "messenger/notes/MessageHandler.h"

#include <algorithm>

#include "messenger/common/Config.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"
#include "platform/Clock.h"

CMessageHandler::CMessageHandler(const CUserDirectory& userDirectory, CSyncSeqEngine& syncEngine)
    : userDirectory_(userDirectory), syncEngine_(syncEngine) {}

void CMessageHandler::OnReset() {
    sync_.Reset();
    contentsAsked_.clear();
    isFetchingContents_ = false;
}

void CMessageHandler::openMessageSendWindow(const JsRequestContext& context, const Json::Value& request) {
    Json::Value data;
    data["type"] = "messageCompose";
    data["page"] = "message";
    data["mode"] = "new";
    const Json::Value& userIds = JsonGetMember(request, "userIds");
    if (!userIds.isNull()) data["userIds"] = userIds;
    if (const Json::Value& receivers = JsonGetMember(request, "receivers");
        receivers.isArray() && !receivers.empty()) {
        data["receivers"] = receivers;
    } else if (userIds.isArray()) {
        data["receivers"] = Json::arrayValue;
        for (const Json::Value& userId : userIds) {
            const std::string id = JsonScalarToString(userId);
            const std::string name = userDirectory_.GetUserName(id);
            Json::Value& receiver = data["receivers"].append(Json::objectValue);
            receiver["userId"] = id;
            receiver["userName"] = name.empty() ? id : name;
        }
    }
    data["loginUserId"] = GetOwnUserId().toStdString();
    if (const QString themeId = GetConfig("themeId"); !themeId.isEmpty()) {
        data["themeId"] = themeId.toStdString();
    }

    // Each call opens one more, also within a millisecond.
    lastComposer_ = std::max(lastComposer_ + 1, TickMs());
    bridge_->GetPopups().OpenWindow({.type = PopupWindowType::Message,
                                     .key = QString("msg_%1").arg(lastComposer_),
                                     .page = "message.html",
                                     .initData = JsonToCString(data),
                                     .size = {560, 640},
                                     .title = "새 쪽지"});
    Answer(context);
}

void CMessageHandler::sendMessageToRoomMembers(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    if (channelCode.empty()) return Refuse(context, -1, "channelCode 누락");
    AskStore<CChatDB>(
        GetSession(), [channelCode](CChatDB& store) { return store.GetActiveMemberIds(channelCode); },
        [=, this, ownUserId = GetOwnUserId().toStdString()](const Json::Value& members) {
            Json::Value composer;
            for (const Json::Value& member : members) {
                if (member["userId"] != ownUserId) composer["userIds"].append(member["userId"]);
            }
            composer.isNull() ? Answer(context) : openMessageSendWindow(context, composer);
        });
}

void CMessageHandler::AnswerWith(const JsRequestContext& context, Json::Value members) const {
    members["errorCode"] = 0;
    Answer(context, members);
}

void CMessageHandler::RaiseReady() const {
    if (readyCallback_) readyCallback_();
}
