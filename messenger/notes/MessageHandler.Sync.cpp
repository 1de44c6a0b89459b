#include "messenger/notes/MessageHandler.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/sync/ISyncSeqAdapter.h"

OrdinarySync::Box CMessageHandler::MakeBox() {
    return {.name = "message",
            .lane = CMessageDB::kLane,
            .store = [] { return DBMgr::GetInstance().Get<CMessageDB>(); },
            .request =
                [this](int64_t cursor, ResponseCallback<SyncPage> onPage, ErrorCallback onError) {
                    router_->Send<CGetNoteListResponse>(KelCommand::SyncMessage,
                                                        SyncMessageRequest{GetOwnUserId(), cursor}.ToJson(),
                                                        std::move(onPage), std::move(onError));
                },
            .apply = [this](Database& store, const Json::Value& events,
                            OrdinarySync::Receive) -> OrdinarySync::Stored {
                SyncSeqAfter after;
                if (!FindSyncSeqAdapter("msg")->ApplyDiffPage(store, {}, events, after)) return {};
                return [this, after] {
                    OnSyncSeqApplied(after);
                    FetchMissingContents();
                };
            },
            .onEnd =
                [this](bool isComplete) {
                    if (isComplete) SubscribeMessageSenders();
                    RaiseReady();
                }};
}

void CMessageHandler::RequestMessageSync() {
    if (!syncEngine_.IsNegotiated("msg")) sync_.Run();
}

void CMessageHandler::SubscribeMessageSenders() {
    AskStore<CMessageDB>(
        GetSession(), [](CMessageDB& store) { return store.GetMessageSenders(); },
        [](const Json::Value& senders) {
            if (!senders.empty()) CSubscribeMgr::GetInstance().AddBatch(senders, Subscribe::Now);
        });
}

void CMessageHandler::OnMessageReady() {
    SubscribeMessageSenders();
    FetchMissingContents();
}

void CMessageHandler::OnSyncSeqApplied(const SyncSeqAfter& after) {
    if (after.deletedNoteContents.empty()) return;
    PostDbJob(CMessageDB::kLane,
              [contents = after.deletedNoteContents] { DeleteThumbnailsOfContents(contents); });
}
