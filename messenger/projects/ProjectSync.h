// Projects with their issues, threads and calendar: keeps project.db in step with the server's four streams
// of events, and serves the pages out of it, or by the server where it lacks something.
//
// The bridge owns it. UI thread; the store is read and written by jobs on the Project lane, which keeps their
// order: a page that hears of a change finds it there. Every request is an HTTP POST, whichever road other
// commands take.
//
// A topic a file: the streams in ProjectSync.cpp, the pages' commands in ProjectSync.Commands.cpp. What the
// store can answer by itself is in ProjectAnswers.h.
#pragma once

#include <json/value.h>

#include <functional>
#include <utility>

#include "messenger/net/HttpClient.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/store/ProjectDB.h"
#include "messenger/sync/OrdinarySync.h"

class CProjectSync final : public ICommandHandler {
public:
    // The client must outlive it.
    explicit CProjectSync(CHttpClient& httpClient) : httpClient_(httpClient) {}

    // Hears "projectReady", "issueReady", "threadReady" and "calReady": the pages should read that part anew.
    void SetReadyCallback(std::function<void(const QString& eventName)> onReady) {
        readyCallback_ = std::move(onReady);
    }

    // Once in each session, when the rooms are there.
    void SyncAll();

    // True when it is one of the four project pushes. `done` follows when it is stored.
    bool HandlePushQueued(int commandCode, const Json::Value& push, std::function<void()> done);

    // ---- The pages' commands

    // Any project command with the body that the server knows for it.
    void ApiPost(const JsRequestContext& context, uint16_t command, const Json::Value& body);

    // A thread by its code or its chat's (GetThread, GetChatThread), if it is stored.
    void ReadThread(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                    std::function<void()> otherwise);

protected:
    void OnReset() override;

private:
    // What the server calls a stream, and who applies its events.
    struct Stream {
        const char* cursorName;
        const char* offsetMember;
        uint16_t command;
        const char* readyEvent;
        std::function<OrdinarySync::Stored(CProjectDB& store, const Json::Value& events,
                                           OrdinarySync::Receive receive)>
            apply;
    };
    OrdinarySync::Box MakeBox(Stream stream);
    OrdinarySync::Box MakeProjectBox();
    OrdinarySync::Box MakeIssueBox();

    void RequestEvents(const Stream& stream, int64_t cursor, ResponseCallback<SyncPage> onPage,
                       ErrorCallback onError);
    void RaiseReady(const char* eventName) const;

    CHttpClient& httpClient_;
    std::function<void(const QString&)> readyCallback_;
    OrdinarySync projects_{MakeProjectBox()};
    OrdinarySync issues_{MakeIssueBox()};
};
