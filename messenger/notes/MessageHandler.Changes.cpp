// What the user does with notes. The server comes first, then the store; what the store can't take, the next
// synchronisation brings.

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/net/KelCommands.h"
#include "messenger/notes/MessageHandler.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/StoreJobs.h"

namespace {

std::vector<std::string> GetCodes(const Json::Value& request) {
    std::vector<std::string> codes;
    if (const Json::Value& list = JsonGetMember(request, "messageCodeList"); list.isArray()) {
        for (const Json::Value& code : list) {
            if (code.isString() && code != "") codes.push_back(code.asString());
        }
    }
    const std::string single = JsonGetString(request, "messageCode");
    if (codes.empty() && !single.empty()) codes.push_back(single);
    return codes;
}

// The server may have told of the note before it answered, and of what has happened to it since.
void StoreSentNote(CMessageDB& store, Json::Value note) {
    if (store.HasMessageEnded(JsonGetString(note, "messageCode"))) return;
    const Json::Value told = store.GetMessageRow(JsonGetString(note, "messageCode"));
    if (!JsonGetString(told, "receivers").empty()) note.removeMember("receivers");
    store.UpsertMessageJson(note, MessageRole::Send);
    store.UpsertAttachJson(JsonGetString(note, "messageCode"), JsonGetMember(note, "attachInfo"),
                           CMessageDB::LocalPaths::Keep);
}

}  // namespace

void CMessageHandler::sendMessage(const JsRequestContext& context, const Json::Value& request) {
    const auto refuse = [this, context](int code, const QString& message) { Refuse(context, code, message); };
    const Json::Value note = BuildSendMessageRequest(request, GetOwnUserId());
    router_->Send<CSendNoteResponse>(
        KelCommand::SendMessage, note,
        InSession([=, this](const CSendNoteResponse& reply) { OnSendNoteResponse(context, note, reply); }),
        InSession(refuse));
}

void CMessageHandler::OnSendNoteResponse(const JsRequestContext& context, Json::Value note,
                                         const CSendNoteResponse& reply) {
    syncEngine_.CheckAfterSend(reply.syncSeq, CSyncSeqEngine::Envelopes::First);
    const int64_t sendDate = reply.dateTime > 0 ? reply.dateTime : ServerNowMs();
    Json::Value answer;
    answer["messageCode"] = note["messageCode"] = reply.messageCode;
    answer["dateTime"] = note["sendDate"] = Json::Int64(sendDate);
    PostStoreJob<CMessageDB>([note = std::move(note)](CMessageDB& store) { StoreSentNote(store, note); });
    AnswerWith(context, std::move(answer));
}

void CMessageHandler::readMessage(const JsRequestContext& context, const Json::Value& request) {
    const std::string messageCode = JsonGetString(request, "messageCode");
    Json::Value note;
    note["messageCode"] = messageCode;
    const std::string sender = JsonGetString(request, "sendUserId");
    if (!sender.empty()) note["sendUserId"] = sender;
    Json::Value notes;
    notes.append(note);
    ChangeNotes(context, KelCommand::ReadMessage,
                BuildReadMessageRequest(GetOwnUserId().toStdString(), notes),
                [messageCode](CMessageDB& store) {
                    store.MarkMessageRead(messageCode);
                    return store.GetMessageRow(messageCode);
                });
}

void CMessageHandler::readAllMessages(const JsRequestContext& context, const Json::Value& request) {
    std::string readerId = JsonGetString(request, "readUserId");
    if (readerId.empty()) readerId = GetOwnUserId().toStdString();
    AskStore<CMessageDB>(
        GetSession(), [](CMessageDB& store) { return store.GetUnreadReceivedMessages(); },
        [=, this](const Json::Value& notes) {
            Json::Value answer;
            answer["read"] = notes.size();
            if (notes.empty()) return AnswerWith(context, std::move(answer));
            ChangeNotes(
                context, KelCommand::ReadMessage, BuildReadMessageRequest(readerId, notes),
                [=](CMessageDB& store) {
                    store.MarkMessagesRead(notes);
                    return answer;
                },
                [this] { RaiseReady(); });
        });
}

void CMessageHandler::deleteMessage(const JsRequestContext& context, const Json::Value& request) {
    const std::vector<std::string> codes = GetCodes(request);
    if (codes.empty()) return Refuse(context, -1, "messageCode/messageCodeList 누락");
    ChangeNotes(context, KelCommand::DeleteMessage,
                BuildDeleteMessageRequest(GetOwnUserId(), codes, JsonGetBool(request, "receive")),
                [codes](CMessageDB& store) {
                    const std::vector<std::string> contents = store.GetMessageContents(codes);
                    store.RunRepeatableTransaction([&] {
                        return std::ranges::all_of(
                            codes, [&](const std::string& code) { return store.DeleteMessage(code); });
                    });
                    DeleteThumbnailsOfContents(contents);
                    return Json::Value();
                });
}

void CMessageHandler::retrieveMessage(const JsRequestContext& context, const Json::Value& request) {
    const std::string messageCode = JsonGetString(request, "messageCode");
    ChangeNotes(context, KelCommand::RetrieveMessage,
                BuildRetrieveMessageRequest(GetOwnUserId(), messageCode), [messageCode](CMessageDB& store) {
                    store.MarkMessageRetrieved(messageCode);
                    DeleteThumbnailsOfContents(store.GetMessageContents({messageCode}));
                    return Json::Value();
                });
}

void CMessageHandler::ChangeNotes(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                                  Follow follow, std::function<void()> onStored) {
    const auto answer = [this, context, onStored = std::move(onStored)](Json::Value members) {
        if (onStored) onStored();
        AnswerWith(context, std::move(members));
    };
    AskServer(context, command, body, [=, this, follow = std::move(follow)](const Json::Value&) {
        sync_.OnChanged();
        AskStore<CMessageDB>(GetSession(), follow, answer);
    });
}
