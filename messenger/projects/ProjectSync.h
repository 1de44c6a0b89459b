// Projects with their issues, threads and calendar: keeps project.db in step with the server's four streams
// of events, and serves the pages out of it, or by the server where it lacks something.
//
// The bridge owns it. UI thread; the store is read and written by jobs on the Project lane, which keeps their
// order: a page that hears of a change finds it there. Every request is an HTTP POST, whichever road other
// commands take.
//
// A topic a file: the streams in ProjectSync.cpp, the issues of joined projects in ProjectSync.Joined.cpp,
// the pages' commands in ProjectSync.Commands.cpp. What the store can answer by itself, and what it learns
// from the server's answers, is in ProjectAnswers.h.
#pragma once

#include <json/value.h>

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "messenger/net/HttpClient.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/store/ProjectDB.h"
#include "messenger/sync/OrdinarySync.h"
#include "platform/RetryTimer.h"

class CProjectSync final : public ICommandHandler {
public:
    // The client must outlive it.
    explicit CProjectSync(CHttpClient& httpClient);

    // Hears "projectReady", "issueReady", "threadReady" and "calReady": the pages should read that part anew.
    void SetReadyCallback(std::function<void(const QString& eventName)> onReady) {
        readyCallback_ = std::move(onReady);
    }

    // Once with each connection, when the rooms are there.
    void SyncAll();

    // True when it is one of the four project pushes. `done` follows when it is stored.
    bool HandlePushQueued(int commandCode, const Json::Value& push, std::function<void()> done);

    // ---- The pages' commands

    void getAllIssues(const JsRequestContext& context, const Json::Value& request);
    void syncThread(const JsRequestContext& context, const Json::Value& request);
    void getThreadsByChannel(const JsRequestContext& context, const Json::Value& request);
    void getThreadsByIssue(const JsRequestContext& context, const Json::Value& request);
    void getThreadComments(const JsRequestContext& context, const Json::Value& request);

    // Any project command with the body that the server knows for it.
    void ApiPost(const JsRequestContext& context, uint16_t command, const Json::Value& body);

    // A thread by its code or its chat's (GetThread, GetChatThread), if it is stored.
    void ReadThread(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                    std::function<void()> otherwise);

protected:
    void OnReset() override;

private:
    // ---- Streams

    using Apply = std::function<OrdinarySync::Stored(CProjectDB& store, const Json::Value& events,
                                                     OrdinarySync::Receive receive)>;
    // The stream "issue" has its offset under "issueEventOffset", and ends with "issueReady".
    OrdinarySync::Box MakeBox(const std::string& name, uint16_t command, Apply apply);
    OrdinarySync::Box MakeThreadBox();
    OrdinarySync::Stored ApplyProjects(CProjectDB& store, const Json::Value& events,
                                       OrdinarySync::Receive receive);
    OrdinarySync* FindPushedStream(int commandCode);

    CHttpRequest MakeRequest(uint16_t command, const Json::Value& body) const;
    void RequestEvents(const std::string& name, uint16_t command, int64_t cursor,
                       ResponseCallback<SyncPage> onPage, ErrorCallback onError);
    void RaiseReady(const std::string& name) const;

    // What the server says may be long, and goes from thread to thread.
    using Reply = std::shared_ptr<const CHttpResponse>;
    using OnReply = std::function<void(const Reply& reply)>;
    void Post(uint16_t command, const Json::Value& body, OnReply onReply);

    // ---- Issues of joined projects

    void FetchJoinedIssues();
    void FetchNextProject();
    void StoreJoinedIssues(const Reply& reply);
    void EndProject(bool isStored);
    int CountChanges() const { return projects_.GetChangeCount() + issues_.GetChangeCount(); }

    // ---- Requests of pages

    enum class AskedBy { Name, ApiPost };
    struct PageRequest {
        JsRequestContext context;
        AskedBy askedBy;
        uint16_t command;
        Json::Value body;
    };
    using StoreQuery = std::function<std::optional<std::string>(CProjectDB& store)>;

    // The page gets what the query gives, and `otherwise` is called when that is nothing.
    void AnswerFromStore(const JsRequestContext& context, StoreQuery query, std::function<void()> otherwise);
    void AnswerByServer(const PageRequest& request);
    void AnswerWithReply(const PageRequest& request, const Reply& reply);
    void AnswerWithFailure(const PageRequest& request, const CHttpResponse& reply) const;
    OrdinarySync* FindChangedStream(uint16_t command);

    enum class Attempt { First, Last };
    void AnswerWithComments(const PageRequest& request, Attempt attempt);
    void KeepComments(const PageRequest& request, Attempt attempt, const Json::Value& digest,
                      const Reply& reply);

    CHttpClient& httpClient_;
    std::function<void(const QString&)> readyCallback_;

    OrdinarySync projects_;
    OrdinarySync issues_;
    OrdinarySync threads_;
    OrdinarySync calendar_;

    std::deque<std::string> joined_;  // projects whose issues are fetched, the first one now
    int changesBefore_ = 0;           // it was asked for
    int outdatedAnswers_ = 0;         // that have come for it
    RetryTimer joinedRepetition_{[this] { FetchJoinedIssues(); }};
};
