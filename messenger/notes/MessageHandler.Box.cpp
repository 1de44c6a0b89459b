#include "messenger/notes/MessageHandler.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/StoreJobs.h"

namespace {

constexpr int kNotesInTheBox = 200;
constexpr char kNoNote[] = "메시지 없음";

Json::Value ReadBox(CMessageDB& store) {
    Json::Value box;
    box["messages"] = store.GetRecentMessages(kNotesInTheBox);
    box["counts"] = store.GetMailboxCounts();
    return box;
}

}  // namespace

void CMessageHandler::syncMessage(const JsRequestContext& context, const Json::Value&) {
    AskStore<CMessageDB>(GetSession(), ReadBox, [this, context](Json::Value box) {
        if (!JsonGetMember(box, "messages").isArray()) box["messages"] = Json::arrayValue;
        if (!box.isMember("counts")) box["counts"] = Json::objectValue;
        AnswerWith(context, std::move(box));
    });
    FetchMissingContents();
}

void CMessageHandler::getMessageCounts(const JsRequestContext& context, const Json::Value&) {
    AskStore<CMessageDB>(
        GetSession(), [](CMessageDB& store) { return store.GetMailboxCounts(); },
        [this, context](const Json::Value& counts) {
            Json::Value answer;
            answer["counts"] = counts.isObject() ? counts : Json::objectValue;
            AnswerWith(context, std::move(answer));
        });
}

void CMessageHandler::getMessageDetail(const JsRequestContext& context, const Json::Value& request) {
    const std::string messageCode = JsonGetString(request, "messageCode");
    const auto readNote = [this, messageCode](std::function<void(Json::Value note)> then) {
        AskStore<CMessageDB>(
            GetSession(), [messageCode](CMessageDB& store) { return store.GetMessageRow(messageCode); },
            std::move(then));
    };
    const auto answerFetched = [this, context](Json::Value note) {
        if (note.empty()) return Refuse(context, -1, kNoNote);
        AnswerWith(context, std::move(note));
    };
    const auto fetch = [=, this] {
        FetchContents(
            {messageCode},
            [=, this](bool found) {
                if (!found) return Refuse(context, -1, kNoNote);
                readNote(answerFetched);
            },
            [this, context](int code, const QString& text) { Refuse(context, code, text); });
    };
    readNote([=, this](Json::Value note) {
        if (JsonGetString(note, "contents").empty()) return fetch();
        AnswerWith(context, std::move(note));
    });
}

// The server looks through the notes of all time. Nothing of its answer is stored.
void CMessageHandler::searchMessageListByUser(const JsRequestContext& context, const Json::Value& request) {
    Json::Value body = request;
    body.removeMember("action");
    router_->SendRaw(
        KelCommand::SyncMessage, body,
        InSession([this, context](const Json::Value& answer) { Answer(context, answer); }),
        InSession([this, context](int code, const QString& text) { Refuse(context, code, text); }));
}
