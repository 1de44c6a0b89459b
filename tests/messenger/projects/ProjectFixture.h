// The project service over a real store, with the server and the pages in the test's hands.
#pragma once

#include "messenger/projects/ProjectSync.h"
#include "tests/messenger/page/HandlerFixture.h"

class ProjectFixture : public HandlerFixture {
protected:
    ProjectFixture() {
        OpenStores("kim");
        servers.router.SetUserId("kim");
        Join(projects);
        projects.SetReadyCallback([this](const QString& name) { ready.push_back(name.toStdString()); });
    }

    void ApiPost(uint16_t command, const char* body) {
        projects.ApiPost({.action = "apiPost"}, command, ParseJsonUtf8(body));
        SettleDbJobs();
    }

    std::vector<std::string> ready;  // the events that the pages have had
    CProjectSync projects{servers.httpClient};
};
