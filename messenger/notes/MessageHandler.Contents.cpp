#include "messenger/notes/MessageHandler.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/store/StoreJson.h"

namespace {

constexpr size_t kNotesInARequest = 20;

void StoreContents(CMessageDB& store, const Json::Value& notes) {
    for (const Json::Value& note : notes) {
        store.UpdateMessageContents(JsonGetString(note, "messageCode"), JsonGetString(note, "contents"),
                                    JsonGetString(note, "rtfContents"),
                                    JsonToCompactString(JsonGetMember(note, "receivers")),
                                    JsonNumberMember(note, "sendDate"));
    }
}

}  // namespace

// Those beyond the first ones wait until somebody asks again.
void CMessageHandler::FetchMissingContents() {
    AskStore<CMessageDB>(
        GetSession(),
        [limit = kNotesInARequest + contentsAsked_.size()](CMessageDB& store) {
            return store.GetMessagesWithoutContents(static_cast<int>(limit));
        },
        [this](std::vector<std::string> codes) {
            std::erase_if(codes, [this](const std::string& code) { return contentsAsked_.contains(code); });
            if (codes.size() > kNotesInARequest) codes.resize(kNotesInARequest);
            if (codes.empty()) return;
            contentsAsked_.insert(codes.begin(), codes.end());
            const auto askAgain = [this, codes] {
                for (const std::string& code : codes) contentsAsked_.erase(code);
            };
            FetchContents(
                codes,
                [askAgain](bool ok) {
                    if (!ok) askAgain();
                },
                [askAgain](int, const QString&) { askAgain(); });
        });
}

void CMessageHandler::FetchContents(const std::vector<std::string>& messageCodes, Done done,
                                    ErrorCallback onError) {
    router_->Send<CRestJsonResponse>(
        KelCommand::GetMessageContents, BuildGetMessageContentsRequest(messageCodes),
        InSession([done = std::move(done)](const CRestJsonResponse& reply) {
            const Json::Value& notes = JsonGetMember(reply.raw, "messages");
            const bool ok = reply.IsOk() && notes.isArray();
            if (ok) PostStoreJob<CMessageDB>([notes](CMessageDB& store) { StoreContents(store, notes); });
            done(ok);
        }),
        InSession(std::move(onError)));
}
