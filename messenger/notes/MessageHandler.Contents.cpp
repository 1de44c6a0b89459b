#include <utility>

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/notes/MessageHandler.h"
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

// One request after the other, until all have been asked for. After a failure the rest waits until somebody
// asks again. Those that failed come last then: a note that the server can't give would keep the others away.
void CMessageHandler::FetchMissingContents() {
    if (std::exchange(isFetchingContents_, true)) return;
    AskStore<CMessageDB>(
        GetSession(),
        [limit = kNotesInARequest + contentsAsked_.size()](CMessageDB& store) {
            return store.GetMessagesWithoutContents(static_cast<int>(limit));
        },
        [this](std::vector<std::string> codes) {
            std::erase_if(codes, [this](const std::string& code) { return contentsAsked_.contains(code); });
            if (codes.size() > kNotesInARequest) codes.resize(kNotesInARequest);
            isFetchingContents_ = !codes.empty();
            if (codes.empty()) {
                const auto hasFailed = [](const auto& asked) { return asked.second == Asked::InVain; };
                if (std::erase_if(contentsAsked_, hasFailed) > 0) FetchMissingContents();
                return;
            }
            for (const std::string& code : codes) contentsAsked_[code] = Asked::Once;
            const auto giveUp = [this, codes] {
                isFetchingContents_ = false;
                for (const std::string& code : codes) contentsAsked_[code] = Asked::InVain;
            };
            FetchContents(
                codes,
                [=, this](bool ok) {
                    if (!ok) return giveUp();
                    isFetchingContents_ = false;
                    FetchMissingContents();
                },
                [giveUp](int, const QString&) { giveUp(); });
        });
}

void CMessageHandler::FetchContents(const std::vector<std::string>& messageCodes, Done done,
                                    ErrorCallback onError) {
    router_->Send<CRestJsonResponse>(
        KelCommand::GetMessageContents, BuildGetMessageContentsRequest(messageCodes),
        InSession([done = std::move(done)](const CRestJsonResponse& reply) {
            const Json::Value& notes = JsonGetMember(reply.raw, "messages");
            const bool ok = notes.isArray();
            if (ok) PostStoreJob<CMessageDB>([notes](CMessageDB& store) { StoreContents(store, notes); });
            done(ok);
        }),
        InSession(std::move(onError)));
}
