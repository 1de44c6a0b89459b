// Issues on their way: from the server into the store, and from the store onto the page.
#include <QCoreApplication>
#include <QEventLoop>
#include <algorithm>
#include <map>

#include "bench/Account.h"
#include "bench/BareQuery.h"
#include "bench/Figures.h"
#include "bench/ListeningBridge.h"
#include "bench/ScriptedServers.h"
#include "messenger/net/KelCommands.h"
#include "messenger/projects/ProjectSync.h"

namespace {

constexpr char kOwnUser[] = "me";
constexpr int kIssues = 20'000;
constexpr int kIssuesOnAPage = 200;
constexpr int kIssuesOfAProject = 200;

Json::Value MakeIssue(int number) {
    Json::Value issue;
    issue["issueCode"] = "i" + std::to_string(number);
    issue["projectCode"] = "p" + std::to_string(number % (kIssues / kIssuesOfAProject));
    issue["title"] = "점검 항목 " + std::to_string(number);
    issue["description"] = "다음 회의 전에 확인하고 결과를 댓글로 남겨 주세요.";
    issue["issueStatus"] = "TODO";
    issue["priority"] = "NORMAL";
    issue["assigneeUserId"] = issue["reporterUserId"] = "u" + std::to_string(number % 300);
    issue["threadCode"] = "t" + std::to_string(number);
    issue["modDate"] = issue["createdDate"] = Json::Int64(1'700'000'000'000 + number);
    return issue;
}

// ---- The first synchronisation, beside the same pages given straight to the store

using Pages = std::map<int64_t, Json::Value>;  // by the offset with which each is asked for

Pages MakePages() {
    Pages pages;
    for (int begin = 0; begin < kIssues; begin += kIssuesOnAPage) {
        Json::Value& page = pages[begin];
        for (int number = begin; number < begin + kIssuesOnAPage; ++number) {
            Json::Value& event = page["events"].append(Json::objectValue);
            event["eventType"] = "CREATE_ISSUE";
            event["issue"] = MakeIssue(number);
        }
        page["lastEventId"] = begin + kIssuesOnAPage;
        page["hasMore"] = begin + kIssuesOnAPage < kIssues;
    }
    return pages;
}

void CheckStored(CProjectDB& store) {
    const auto count = store.Query("SELECT COUNT(*) FROM issues");
    if (!count || (*count)[0][0] != std::to_string(kIssues)) qFatal("Issues are missing");
}

double Synchronise(const std::map<int64_t, std::string>& answers) {
    CProjectDB& store = OpenNewAccount<CProjectDB>(kOwnUser);
    ScriptedServers servers([&](const std::string& path, const Json::Value& request) {
        return path == "/api/comm/syncissue" ? answers.at(JsonGetInt64(request, "issueEventOffset")) : "{}";
    });
    servers.SignIn(kOwnUser);
    FakeJsBridge bridge;
    CProjectSync projects(servers.httpClient);
    projects.SetBridge(&bridge);
    projects.SetRouter(&servers.router);
    QEventLoop loop;
    projects.SetReadyCallback([&](const QString& eventName) {
        if (eventName == "issueReady") loop.quit();
    });
    const double time = MillisecondsOf([&] {
        projects.SyncAll();
        loop.exec();
    });
    CheckStored(store);
    projects.Reset();
    return kIssues / time * 1000;
}

double StoreDirectly(const Pages& pages) {
    CProjectDB& store = OpenNewAccount<CProjectDB>(kOwnUser);
    const double time = MillisecondsOf([&] {
        for (const auto& [offset, page] : pages) {
            store.RunRepeatableTransaction([&] {
                store.ApplyIssueEvents(page["events"]);
                return true;
            });
        }
    });
    CheckStored(store);
    return kIssues / time * 1000;
}

void MeasureIssueEvents() {
    const Pages pages = MakePages();
    std::map<int64_t, std::string> answers;
    for (const auto& [offset, page] : pages) answers[offset] = JsonToUtf8(page);
    const BestRates best =
        GetBestRates([&] { return Synchronise(answers); }, [&] { return StoreDirectly(pages); });
    std::printf("First synchronisation of %d issues, in issues a second, the best of 5\n", kIssues);
    PrintRow("issue-events", best.ours, best.bare);
    PrintFigure("issue-events", best.ours, best.bare);
}

// ---- A page opens the board of a project, beside the bare query

// In the store that the last synchronisation has left.
void MeasureProjectIssues() {
    ScriptedServers servers([](const std::string&, const Json::Value&) { return std::string("{}"); });
    servers.SignIn(kOwnUser);
    ListeningBridge bridge;
    CProjectSync projects(servers.httpClient);
    projects.SetBridge(&bridge);
    projects.SetRouter(&servers.router);

    BareQuery query("project.db", "SELECT * FROM issues WHERE projectCode='p7'");
    Json::Value body;
    body["projectCode"] = "p7";
    std::vector<double> ours, bare;
    for (int opening = 0; opening < 101; ++opening) {
        ours.push_back(MillisecondsOf([&] {
            projects.ApiPost({.callbackId = "1"}, KelCommand::GetIssues, body);
            bridge.answered.exec();
        }));
        int rows = 0;
        bare.push_back(MillisecondsOf([&] { rows = query.Read(); }));
        if (ParseJsonUtf8(bridge.rawAnswer)["issues"].size() != kIssuesOfAProject ||
            rows != kIssuesOfAProject) {
            qFatal("Issues are missing");
        }
    }
    std::printf("Opening a project of %d issues, in ms, median of 101\n", kIssuesOfAProject);
    PrintRow("project-issues", Median(ours), Median(bare));
    PrintFigure("project-issues", Median(ours), Median(bare));
}

}  // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const BenchFolder folder;
    MeasureIssueEvents();
    MeasureProjectIssues();
}
