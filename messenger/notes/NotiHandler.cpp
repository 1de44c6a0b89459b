#include "messenger/notes/NotiHandler.h"

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/sync/SyncCacheV3Tracker.h"

namespace {

constexpr int kPage = 50;
constexpr int kLongestPage = 200;

bool IsNotiPush(int commandCode) {
    return commandCode == KelPush::NotificationEvent || commandCode == KelPush::ReadNotiEvent ||
           commandCode == KelPush::DeleteNotiEvent;
}

// The server checks that each push arrives.
void CountPush(const Json::Value& push, bool isApplied) {
    using Applied = SyncCacheV3Tracker::Applied;
    if (const auto envelope = ParseSyncCacheEnvelope(push)) {
        GetSyncCacheV3Tracker().NoteApplied("noti", *envelope, isApplied ? Applied::Yes : Applied::No);
    }
}

// Pages name one notification, or a list.
Json::Value GetCodes(const Json::Value& request) {
    const Json::Value& codes = JsonGetMember(request, "notiCode");
    if (codes.isArray()) return codes;
    Json::Value list = Json::arrayValue;
    if (codes.isString() && codes != "") list.append(codes);
    return list;
}

}  // namespace

CNotiHandler::CNotiHandler(CSyncSeqEngine& syncEngine) : syncEngine_(syncEngine) {}

OrdinarySync::Box CNotiHandler::MakeBox() {
    return {.name = "noti",
            .lane = CNotiDB::kLane,
            .store = [] { return DBMgr::GetInstance().Get<CNotiDB>(); },
            .request =
                [this](int64_t cursor, ResponseCallback<SyncPage> onPage, ErrorCallback onError) {
                    router_->Send<CSyncNotiResponse>(KelCommand::SyncNoti,
                                                     BuildSyncNotiRequest(GetOwnUserId(), cursor),
                                                     std::move(onPage), std::move(onError));
                },
            .apply = [](Database& store, const Json::Value& events,
                        OrdinarySync::Receive) -> OrdinarySync::Stored {
                const bool isApplied =
                    static_cast<CNotiDB&>(store).ApplyNotiEvents(events, CNotiDB::PushCursor::Keep);
                return isApplied ? OrdinarySync::Stored(std::in_place) : std::nullopt;
            },
            .onEnd =
                [this](bool) {
                    if (readyCallback_) readyCallback_();
                },
            .maxPages = 50};
}

void CNotiHandler::syncNoti(const JsRequestContext& context, const Json::Value&) {
    const auto answer = InSession([this, context](auto) { AnswerBox(context); });
    if (syncEngine_.IsNegotiated("noti")) {
        syncEngine_.Reconcile("noti", answer);
    } else {
        sync_.Run(answer);
    }
}

void CNotiHandler::AnswerBox(const JsRequestContext& context) {
    struct Box {
        Json::Value notis = Json::arrayValue;
        Json::Value counts = Json::objectValue;
    };
    AskStore<CNotiDB>(
        GetSession(),
        [](CNotiDB& store) {
            return Box{store.GetNotisPage(kPage, 0), store.GetNotiCounts()};
        },
        [this, context](const Box& box) {
            Json::Value answer = SuccessAnswer();
            answer["notis"] = box.notis;
            answer["counts"] = box.counts;
            Answer(context, answer);
        });
}

void CNotiHandler::getNotiCounts(const JsRequestContext& context, const Json::Value&) {
    AskStore<CNotiDB>(
        GetSession(), [](CNotiDB& store) { return store.GetNotiCounts(); },
        [this, context](const Json::Value& counts) {
            Json::Value answer = SuccessAnswer();
            answer["counts"] = counts.isNull() ? Json::objectValue : counts;
            Answer(context, answer);
        });
}

void CNotiHandler::loadMoreNotis(const JsRequestContext& context, const Json::Value& request) {
    const int offset = std::max(JsonGetInt(request, "offset"), 0);
    const int wanted = JsonGetInt(request, "limit", kPage);
    const int limit = wanted > 0 ? std::min(wanted, kLongestPage) : kPage;
    AskStore<CNotiDB>(
        GetSession(), [=](CNotiDB& store) { return store.GetNotisPage(limit, offset); },
        [this, context](const Json::Value& notis) {
            Json::Value answer = SuccessAnswer();
            answer["notis"] = notis.isNull() ? Json::arrayValue : notis;
            Answer(context, answer);
        });
}

void CNotiHandler::readNoti(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value codes = GetCodes(request);
    ChangeNotis(context, KelCommand::ReadNoti, BuildReadNotiRequest(GetOwnUserId(), codes),
                [codes](CNotiDB& store, int64_t) {
                    for (const Json::Value& code : codes) store.MarkNotiRead(JsonScalarToString(code));
                });
}

void CNotiHandler::deleteNoti(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value codes = GetCodes(request);
    ChangeNotis(context, KelCommand::DeleteNoti,
                BuildDeleteNotiRequest(GetOwnUserId(), codes, JsonGetBool(request, "receive")),
                [codes](CNotiDB& store, int64_t) {
                    for (const Json::Value& code : codes) store.DeleteNoti(JsonScalarToString(code));
                });
}

void CNotiHandler::readAllNotis(const JsRequestContext& context, const Json::Value&) {
    ChangeNotis(
        context, KelCommand::ReadAllNoti, BuildReadAllNotiRequest(GetOwnUserId()),
        [](CNotiDB& store, int64_t eventId) { store.MarkAllNotisRead(eventId); },
        [](const CReadAllNotiResponse& reply) {
            Json::Value answer = SuccessAnswer();
            answer["dateTime"] = Json::Int64(reply.dateTime);
            answer["eventId"] = Json::Int64(reply.eventId);
            return answer;
        });
}

void CNotiHandler::ChangeNotis(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                               Change change, ChangeAnswer answer) {
    const auto refuse = [this, context](int code, const QString& message) { Refuse(context, code, message); };
    router_->Send<CReadAllNotiResponse>(
        command, body, InSession([=, this](const CReadAllNotiResponse& reply) {
            sync_.OnChanged();
            PostStoreJob<CNotiDB>(
                [change, eventId = reply.eventId](CNotiDB& store) { change(store, eventId); });
            Answer(context, answer ? answer(reply) : SuccessAnswer());
        }),
        InSession(refuse));
}

bool CNotiHandler::OnPush(int commandCode, const Json::Value& push) {
    if (!IsNotiPush(commandCode)) return false;
    sync_.OnChanged();
    const std::string name = GetPushEventName(static_cast<uint16_t>(commandCode));
    AskStore<CNotiDB>(
        GetSession(),
        [name, push](CNotiDB& store) {
            return store.RunRepeatableTransaction([&] { return store.ApplyNotiPush(name, push); });
        },
        [push](bool isApplied) { CountPush(push, isApplied); });
    return true;
}

void CNotiHandler::OnNotiPushFromBridge(int commandCode, const Json::Value& push) {
    if (IsNotiPush(commandCode)) CountPush(push, true);
}
