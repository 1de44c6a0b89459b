#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/StoreJobs.h"

namespace {

constexpr int kTextChat = 1;

// Without what concerns only this machine. Pages give it as an object or as its text; null for anything else.
Json::Value ReadAdditional(const Json::Value& request) {
    const Json::Value& given = JsonGetMember(request, "additional");
    Json::Value additional = given.isString() ? ParseJsonUtf8(given.asString()) : given;
    if (!additional.isObject()) return {};
    additional.removeMember("localPath");
    return additional;
}

// Lane, before the chat is stored: a room that the user has left takes none. A direct room comes back with
// all that was written since then, or begins anew when this machine thinks that the user left later.
void RejoinDirectRoom(CChatDB& store, const std::string& channelCode, const std::string& userId,
                      int64_t date) {
    const bool isRevived = store.ReviveDirectRoom(channelCode, userId, date);
    // A user without a row hasn't left: the room isn't whole, and its history must stay.
    if (!isRevived && store.HasMemberRow(channelCode, userId)) {
        store.RejoinDirectRoomIfLeft(channelCode, userId, date);
    }
}

// Lane. Others may have voted, or the user may have deleted it, before the answer to its sender came.
Json::Value WithStoredState(CChatDB& store, Json::Value chat) {
    const auto found =
        store.GetChatsByKeys({{JsonGetString(chat, "channelCode"), JsonGetString(chat, "chatCode")}});
    if (!found || found->empty()) return chat;
    const Json::Value& stored = (*found)[0];
    // What disappears may be stored without its text, from a push that withheld it.
    if (stored["contents"] != "") chat["contents"] = stored["contents"];
    if (!stored["additional"].empty()) chat["additional"] = stored["additional"];
    if (stored["state"] != 0) chat["state"] = stored["state"];
    if (stored["state"] == kChatDeleted) {
        chat["contents"] = "";
        chat.removeMember("additional");
    }
    return chat;
}

}  // namespace

void CChatHandler::sendChat(const JsRequestContext& context, const Json::Value& request) {
    const auto refuse = [this, context](int code, const QString& message) { Refuse(context, code, message); };
    SendChatRequest chat{.channelCode = JsonGetString(request, "channelCode"),
                         .sendUserId = GetOwnUserId(),
                         .contents = JsonGetString(request, "contents"),
                         .chatType = kTextChat,
                         .additional = ReadAdditional(request)};
    if (chat.channelCode.empty() || chat.contents.empty()) return refuse(-1, "channelCode/contents 누락");
    if (chat.additional.isMember("base64")) return UploadChatAttachment(context, request, chat.additional);
    if (!JsonGetMember(request, "chatType").isNull()) {
        chat.chatType = static_cast<int>(ChatTypeFromJson(request));
    }

    sendQueue_.Add(chat.channelCode, [=, this, body = chat.ToJson(),
                                      localPath = JsonGetString(request, "localPath")](const auto& done) {
        router_->Send<CSendChatResponse>(KelCommand::SendChat, body,
                                         InSession([=, this](const CSendChatResponse& reply) {
                                             done();
                                             OnSendChatResponse(context, body, localPath, reply);
                                         }),
                                         InSession([=](int code, const QString& message) {
                                             done();
                                             refuse(code, message);
                                         }));
    });
}

void CChatHandler::OnSendChatResponse(const JsRequestContext& context, Json::Value chat,
                                      const std::string& localPath, const CSendChatResponse& reply) {
    syncEngine_.CheckAfterSend(JsonGetMember(reply.raw, "syncSeq"), CSyncSeqEngine::Envelopes::All);

    const std::string channelCode = JsonGetString(chat, "channelCode");
    chat["chatCode"] = reply.chatCode;
    chat["sendDate"] = Json::Int64(reply.dateTime);
    if (const Json::Value& burn = JsonGetMember(reply.raw, "burn"); burn.isObject()) chat["burn"] = burn;
    DebugLog(QString::fromStdString("[EmptyDM] sendChat OK ch=" + channelCode + " chat=" + reply.chatCode));

    EmitFirstChatOfEmptyDm(channelCode);
    if (reply.dateTime > 0) {
        AddSelfToDirectRoom(channelCode);
        PostStoreJob<CChatDB>([channelCode, userId = GetOwnUserId().toStdString(), date = reply.dateTime](
                                  CChatDB& store) { RejoinDirectRoom(store, channelCode, userId, date); });
    }
    // The server may have told of it before this answer, and of what others have done with it since.
    UpdateRoomLastChat(chat, Storing::Again);
    CheckRoomOfChat(chat);
    if (!localPath.empty()) {
        PostStoreJob<CChatDB>([=, chatCode = reply.chatCode](CChatDB& store) {
            store.SetChatLocalPath(channelCode, chatCode, localPath);
        });
    }
    AskStore<CChatDB>(
        GetSession(), [chat](CChatDB& store) { return WithStoredState(store, chat); },
        [=, this, raw = reply.raw](const Json::Value& stored) {
            bridge_->EmitKelPush("SendChatEvent", stored.isNull() ? chat : stored);
            Answer(context, raw);
        });
    if (reply.dateTime > 0) readChat({.action = "readChat"}, chat);  // whoever writes has read the room
}
