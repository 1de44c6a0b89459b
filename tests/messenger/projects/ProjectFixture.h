// The project service over a real store, with the server and the pages in the test's hands.
#pragma once

#include "messenger/net/KelCommands.h"
#include "messenger/projects/ProjectSync.h"
#include "tests/messenger/page/HandlerFixture.h"

class ProjectFixture : public HandlerFixture {
protected:
    ProjectFixture() {
        OpenStores("kim");
        SignIn();
        Join(projects);
        projects.SetReadyCallback([this](const QString& name) { ready.push_back(name.toStdString()); });
    }
    ~ProjectFixture() override { SetCurrentUserId({}); }

    void SignIn() {
        servers.router.SetUserId("kim");
        SetCurrentUserId("kim");
    }
    void SignOut() {
        servers.router.SetUserId({});
        SetCurrentUserId({});
        projects.Reset();
    }

    // All streams are at their end afterwards, and the pages have heard so.
    void Synchronise(const char* projectPage = "{}", const char* issuePage = "{}") {
        projects.SyncAll();
        SettleDbJobs();
        Answer("SyncProject", projectPage);
        Answer("SyncIssue", issuePage);
        Answer("SyncThread", "{}");
        Answer("SyncCalendar", "{}");
        servers.TakeAsked();
        ready.clear();
    }

    void Push(int command, const char* event) {
        projects.HandlePushQueued(command, ParseJsonUtf8(event), [this, command] {
            bridge.heard += GetPushEventName(static_cast<uint16_t>(command));
        });
        SettleDbJobs();
    }

    void ApiPost(uint16_t command, const char* body) {
        projects.ApiPost({.action = "apiPost"}, command, ParseJsonUtf8(body));
        SettleDbJobs();
    }

    // Of the project's issues, as pages get them.
    std::vector<std::string> ListTitles(const char* projectCode = "p1") {
        std::vector<std::string> titles;
        for (const Json::Value& issue : store().GetProjectIssuesJson(projectCode)) {
            titles.push_back(issue["title"].asString());
        }
        return titles;
    }

    CProjectDB& store() { return *DBMgr::GetInstance().Get<CProjectDB>(); }

    std::vector<std::string> ready;  // the events that the pages have had
    CProjectSync projects{servers.httpClient};
};
