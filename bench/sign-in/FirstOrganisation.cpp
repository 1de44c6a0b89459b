// The first fetch of a large organisation: from the session's start until the last row is stored, beside bare
// inserts of the same rows into the same kind of file. The server answers at once.
#include <QCoreApplication>
#include <QEventLoop>
#include <QTemporaryDir>
#include <memory>

#include "bench/Figures.h"
#include "bench/ScriptedServers.h"
#include "bench/directory/People.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DbKeyProvider.h"
#include "messenger/store/DbReply.h"
#include "tests/messenger/page/FakeJsBridge.h"
#include "tests/platform/FakeKeyring.h"

namespace {

constexpr int kPeople = 20'000;
constexpr int kPage = 1000;
constexpr int kRounds = 9;

Json::Value MakeDept(int number) {
    Json::Value dept;
    dept["deptId"] = Numbered("d", number);
    dept["parentDept"] = number ? "d0" : "";
    dept["deptName"] = Numbered("개발", number, "팀");
    dept["deptOrder"] = std::to_string(number);
    dept["deptStatus"] = "0";
    return dept;
}

std::vector<Json::Value> MakePages() {
    std::vector<Json::Value> pages;
    for (int begin = 0; begin < kPeople; begin += kPage) {
        Json::Value& page = pages.emplace_back();
        page["lastSyncTime"] = 1;
        page["orgEventOffset"] = 1;
        page["nextUserCursor"] = page["nextDeptCursor"] = std::to_string(pages.size());
        page["hasMoreUsers"] = page["hasMoreDepts"] = begin + kPage < kPeople;
        for (int number = begin; number < begin + kPage; ++number) {
            page["users"].append(MakeUser(number));
            if (number % kPeopleInATeam == 0) page["depts"].append(MakeDept(number / kPeopleInATeam));
        }
    }
    return pages;
}

double FetchOrganisation(const std::vector<std::string>& pages, const QString& userId) {
    ScriptedServers servers([&](const std::string& path, const Json::Value& request) {
        if (path != "/api/org/syncorg") return std::string("{}");
        return pages[JsonGetCString(request, "userCursor").toInt()];
    });
    servers.SignIn(userId);
    DBMgr::GetInstance().InitPath(userId);
    OrgDB* store = DBMgr::GetInstance().Get<OrgDB>();

    FakeJsBridge bridge;
    CUserDirectory directory;
    COrgSyncHandler handler(directory, servers.httpClient);
    handler.SetBridge(&bridge);
    handler.SetRouter(&servers.router);

    QEventLoop loop;
    const UiAnchor anchor;
    handler.SetReadyCallback([&](const QString& name) {
        // The last page's job is posted by now.
        if (name == "orgReady") {
            PostDbJobWithReply(
                anchor.GetTarget(), DBQueue::Lane::Org, [] {}, [&] { loop.quit(); });
        }
    });
    const double time = MillisecondsOf([&] {
        handler.StartInitialSync();
        loop.exec();
    });
    const auto stored = store->Query("SELECT COUNT(*) FROM users");
    if (!stored || stored->at(0)[0] != std::to_string(kPeople)) qFatal("The organisation isn't stored");
    return time;
}

// Rows of texts, as a program holds them that knows nothing but these columns.
using BareRows = std::vector<std::vector<std::string>>;
struct BarePage {
    BareRows users, depts;

    explicit BarePage(const Json::Value& page) {
        for (const Json::Value& user : page["users"]) {
            users.push_back({user["userId"].asString(), user["deptId"].asString(),
                             user["userOrder"].asString(), user["userInfo"]["loginId"].asString(),
                             JsonToUtf8(user["userInfo"])});
        }
        for (const Json::Value& dept : page["depts"]) {
            depts.push_back({dept["deptId"].asString(), dept["parentDept"].asString(),
                             dept["deptName"].asString(), dept["deptOrder"].asString(),
                             dept["deptStatus"].asString()});
        }
    }
};

void InsertBare(sqlite3* file, const char* sql, const BareRows& rows) {
    sqlite3_stmt* insert = nullptr;
    sqlite3_prepare_v2(file, sql, -1, &insert, nullptr);
    for (const auto& row : rows) {
        int column = 0;
        for (const std::string& text : row) {
            sqlite3_bind_text(insert, ++column, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
        }
        if (sqlite3_step(insert) != SQLITE_DONE) qFatal("%s", sqlite3_errmsg(file));
        sqlite3_reset(insert);
    }
    sqlite3_finalize(insert);
}

double InsertOrganisation(const std::vector<BarePage>& pages) {
    const QTemporaryDir folder;
    const StoreLocation location{folder.filePath("org.db"), folder.filePath("template.db"), "u"};
    { const OrgDB schema(location); }
    SqliteConnection connection;
    DbKeyProvider::GetInstance().OpenExisting(connection, location.file);
    sqlite3* file = connection.GetHandle();
    return MillisecondsOf([&] {
        for (const BarePage& page : pages) {
            sqlite3_exec(file, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr);
            InsertBare(file,
                       "INSERT INTO users (userId, deptId, userOrder, loginId, userInfo) VALUES (?,?,?,?,?)",
                       page.users);
            InsertBare(file,
                       "INSERT INTO depts (deptId, parentDept, deptName, deptOrder, deptStatus) VALUES "
                       "(?,?,?,?,?)",
                       page.depts);
            sqlite3_exec(file, "COMMIT", nullptr, nullptr, nullptr);
        }
    });
}

}  // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const QTemporaryDir folder;
    qputenv("XDG_CONFIG_HOME", folder.path().toUtf8());
    FakeKeyring keyring;
    DbKeyProvider::GetInstance().SetSources("raw:" + QString("5a").repeated(32), keyring);

    std::vector<std::string> pages;
    std::vector<BarePage> barePages;
    for (const Json::Value& page : MakePages()) {
        pages.push_back(JsonToUtf8(page));
        barePages.emplace_back(page);
    }
    std::vector<double> ours, bare;
    for (int round = 0; round < kRounds; ++round) {
        ours.push_back(FetchOrganisation(pages, QString("u%1").arg(round)));
        bare.push_back(InsertOrganisation(barePages));
    }
    std::printf("First fetch of %d people until the last row is stored, %d times, in ms\n", kPeople, kRounds);
    std::printf("%-24s%10s%10s\n", "", "median", "fastest");
    for (const auto& [name, times] : {std::pair("Morvane-Talk", ours), std::pair("bare inserts", bare)}) {
        std::printf("%-24s%10.0f%10.0f\n", name, Median(times), *std::ranges::min_element(times));
    }
    PrintFigure("first-organisation", Median(ours), Median(bare));
}
