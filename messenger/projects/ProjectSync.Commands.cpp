// What the pages ask: out of the store where it can tell, else by the server. What the server has changed for
// them is stored before they hear of it, and the stream that tells it to everybody is asked at once.

#include "messenger/projects/ProjectSync.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/projects/ProjectAnswers.h"
#include "messenger/projects/ProjectRequests.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/store/StoreJson.h"

namespace {

constexpr int kFeedPage = 50;

Json::Value MakeBody(const char* member, const std::string& value) {
    Json::Value body;
    body[member] = value;
    return body;
}

std::optional<std::string> ReadThreadFeed(CProjectDB& store, int limit, int offset) {
    if (store.GetSyncVersion("thread") == 0 && !store.AreThreadsSynced()) return {};
    auto feed = store.GetThreadFeedJson(limit, offset);
    if (!feed) return {};
    Json::Value answer = AnswerWith("events", std::move(feed->rows));
    answer["hasMore"] = feed->hasMore;
    return JsonToUtf8(answer);
}

std::optional<std::string> ReadThreadByCode(CProjectDB& store, const std::string& threadCode) {
    const Json::Value rows = store.GetChatThreadJson(threadCode);
    if (rows.empty()) return {};
    return JsonToUtf8(AnswerWith("thread", rows[0]));
}

// With the chat itself when the page wants it.
std::optional<std::string> ReadThreadOfChat(CProjectDB& store, const Json::Value& body,
                                            const std::string& ownUserId) {
    const std::string chatCode = JsonTextMember(body, "chatCode");
    const Json::Value rows = store.GetChatThreadOfChatJson(chatCode);
    if (rows.empty()) return {};
    Json::Value thread = rows[0];
    thread["errorCode"] = 0;
    if (!JsonGetBool(body, "includeRoot")) return JsonToUtf8(thread);

    CChatDB* const chats = DBMgr::GetInstance().Get<CChatDB>();
    if (!chats) return {};
    auto root = chats->GetChatDetailJson(JsonTextMember(thread, "channelCode"), chatCode, ownUserId);
    if (!root) return {};
    thread["root"] = std::move(*root);
    return JsonToUtf8(thread);
}

}  // namespace

void CProjectSync::AnswerFromStore(const JsRequestContext& context, StoreQuery query,
                                   std::function<void()> otherwise) {
    const auto read = [query = std::move(query)](CProjectDB& store) {
        std::optional<std::string> answer = query(store);
        if (store.IsDamaged()) answer.reset();  // it may lack rows
        return answer;
    };
    AskStore<CProjectDB>(GetSession(), read, [=, this](const std::optional<std::string>& answer) {
        answer ? bridge_->ResolveRaw(context, *answer) : otherwise();
    });
}

void CProjectSync::getAllIssues(const JsRequestContext& context, const Json::Value&) {
    const auto read = [](CProjectDB& store) -> std::optional<std::string> {
        if (store.GetSyncVersion("issue") == 0) return {};
        return AnswerWithAllIssues(store);
    };
    const PageRequest request{context, AskedBy::Name, KelCommand::GetAllIssues,
                              MakeBody("userId", GetOwnUserId().toStdString())};
    AnswerFromStore(context, read, [=, this] { AnswerByServer(request); });
}

void CProjectSync::syncThread(const JsRequestContext& context, const Json::Value& request) {
    const int limit = JsonGetInt(request, "limit");
    const int offset = JsonGetInt(request, "offset");
    const auto read = [limit = limit > 0 ? limit : kFeedPage, offset = std::max(offset, 0)](
                          CProjectDB& store) { return ReadThreadFeed(store, limit, offset); };
    AnswerFromStore(context, read, [=, this] { Refuse(context, -1, "sync 실패"); });
}

void CProjectSync::getThreadsByChannel(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    const auto read = [channelCode](CProjectDB& store) {
        return std::optional(JsonToUtf8(AnswerWith("threads", store.GetChannelThreadsJson(channelCode))));
    };
    AnswerFromStore(context, read, [=, this] {
        AnswerByServer(
            {context, AskedBy::Name, KelCommand::GetChatThreads, MakeBody("channelCode", channelCode)});
    });
}

void CProjectSync::getThreadsByIssue(const JsRequestContext& context, const Json::Value& request) {
    AnswerByServer({context, AskedBy::Name, KelCommand::GetIssueThreads,
                    MakeBody("issueCode", JsonGetString(request, "issueCode"))});
}

void CProjectSync::getThreadComments(const JsRequestContext& context, const Json::Value& request) {
    AnswerWithComments({context, AskedBy::Name, KelCommand::GetThreadComments,
                        MakeBody("threadCode", JsonGetString(request, "threadCode"))},
                       Attempt::First);
}

void CProjectSync::ApiPost(const JsRequestContext& context, uint16_t command, const Json::Value& body) {
    const PageRequest request{context, AskedBy::ApiPost, command, body};
    if (command == KelCommand::GetThreadComments) return AnswerWithComments(request, Attempt::First);
    const auto read = [=, ownUserId = GetOwnUserId().toStdString()](CProjectDB& store) {
        return AnswerLocally(store, command, body, ownUserId);
    };
    AnswerFromStore(context, read, [=, this] { AnswerByServer(request); });
}

void CProjectSync::ReadThread(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                              std::function<void()> otherwise) {
    const auto read = [command, body, ownUserId = GetOwnUserId().toStdString()](CProjectDB& store) {
        return command == KelCommand::GetThread ? ReadThreadByCode(store, JsonTextMember(body, "threadCode"))
                                                : ReadThreadOfChat(store, body, ownUserId);
    };
    AnswerFromStore(context, read, std::move(otherwise));
}

void CProjectSync::Post(uint16_t command, const Json::Value& body, OnReply onReply) {
    httpClient_.Send(MakeRequest(command, body),
                     [session = GetSession(), onReply = std::move(onReply)](CHttpResponse reply) {
                         if (session.IsAlive()) onReply(std::make_shared<CHttpResponse>(std::move(reply)));
                     });
}

void CProjectSync::AnswerByServer(const PageRequest& request) {
    Post(request.command, request.body, [=, this](const Reply& reply) { AnswerWithReply(request, reply); });
}

void CProjectSync::AnswerWithReply(const PageRequest& request, const Reply& reply) {
    if (!IsSuccess(*reply)) return AnswerWithFailure(request, *reply);
    const auto keep = [=, ownUserId = GetOwnUserId().toStdString()] {
        CProjectDB* const store = DBMgr::GetInstance().Get<CProjectDB>();
        const auto apply = [&] {
            ApplyApiResult(*store, request.command, request.body, reply->body, ownUserId);
        };
        if (store) WriteRepeatably(*store, apply);
        return JsonToUtf8(reply->body);
    };
    PostDbJobWithReply(GetSession(), CProjectDB::kLane, keep, [=, this](const std::string& answer) {
        bridge_->ResolveRaw(request.context, answer);
        if (OrdinarySync* const stream = FindChangedStream(request.command)) stream->Run();
    });
}

// apiPost gives its page the server's refusal as an answer.
void CProjectSync::AnswerWithFailure(const PageRequest& request, const CHttpResponse& reply) const {
    const bool isApiPost = request.askedBy == AskedBy::ApiPost;
    if (!reply.HasJsonResult()) {
        Refuse(request.context, reply.GetFailureCode(), isApiPost ? "요청 실패" : "조회 실패");
    } else if (isApiPost) {
        Answer(request.context, reply.body);
    } else {
        Refuse(request.context, reply.GetErrorCode(), reply.GetErrorMessage());
    }
}

OrdinarySync* CProjectSync::FindChangedStream(uint16_t command) {
    switch (command) {
        case KelCommand::AddThreadComment:
        case KelCommand::CreateChatThread:
        case KelCommand::CreateIssueThread:
        case KelCommand::DeleteThreadComment:
        case KelCommand::DeleteChatThread:
            return &threads_;
        case KelCommand::CreateProject:
        case KelCommand::DeleteProject:
        case KelCommand::AddProjectChannel:
        case KelCommand::RemoveProjectChannel:
        case KelCommand::UpdateProject:
        case KelCommand::AddProjectMember:
        case KelCommand::RemoveProjectMember:
            return &projects_;
        case KelCommand::CreateIssue:
        case KelCommand::UpdateIssue:
        case KelCommand::DeleteIssue:
            return &issues_;
        default:
            return nullptr;
    }
}

void CProjectSync::AnswerWithComments(const PageRequest& request, Attempt attempt) {
    struct Stored {
        std::optional<std::string> answer;
        Json::Value digest;
    };
    const auto read = [=](CProjectDB& store) -> Stored {
        if (const auto answer = AnswerLocally(store, request.command, request.body)) return {answer, {}};
        return {{}, store.GetThreadCommentDigestJson(JsonTextMember(request.body, "threadCode"))};
    };
    AskStore<CProjectDB>(GetSession(), read, [=, this](const Stored& stored) {
        if (stored.answer) return bridge_->ResolveRaw(request.context, *stored.answer);
        Post(request.command, request.body, [=, this, digest = stored.digest](const Reply& reply) {
            KeepComments(request, attempt, digest, reply);
        });
    });
}

// Not when the thread has changed while they were on their way: they may be older than what is stored.
void CProjectSync::KeepComments(const PageRequest& request, Attempt attempt, const Json::Value& digest,
                                const Reply& reply) {
    const bool hasComments = IsSuccess(*reply) && JsonGetMember(reply->body, "comments").isArray();
    if (digest.isNull() || !hasComments) return AnswerWithReply(request, reply);

    const auto keep = [=, threadCode = JsonTextMember(request.body, "threadCode")](CProjectDB& store) {
        bool isOutdated = false;
        WriteRepeatably(store, [&] {
            isOutdated = store.GetThreadCommentDigestJson(threadCode) != digest;
            if (!isOutdated) store.ReplaceThreadComments(threadCode, reply->body["comments"]);
        });
        return isOutdated;
    };
    AskStore<CProjectDB>(GetSession(), keep, [=, this](bool isOutdated) {
        if (!isOutdated) return AnswerWithReply(request, reply);
        if (attempt == Attempt::First) return AnswerWithComments(request, Attempt::Last);
        const auto read = [=](CProjectDB& store) {
            return AnswerLocally(store, request.command, request.body);
        };
        AnswerFromStore(request.context, read, [=, this] { AnswerWithReply(request, reply); });
    });
}
