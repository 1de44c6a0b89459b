// For how long a page that reads rooms keeps the UI thread from everything else, beside the time that it
// takes a bare web page to run the same answer.
#include <QEventLoop>
#include <QWebEnginePage>

#include "bench/Account.h"
#include "bench/Figures.h"
#include "bench/ScriptedServers.h"
#include "bench/chat/ChatBench.h"
#include "bench/chat/Histories.h"
#include "bench/directory/People.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "tests/messenger/page/FakeJsBridge.h"

namespace {

constexpr int kRooms = 500;
constexpr int kMembers = 200;
constexpr int kPeople = 20'000;
constexpr int kQuestions = 21;

// Hands its answers to a real page.
class PageBridge : public FakeJsBridge {
public:
    PageBridge() {
        QObject::connect(&page, &QWebEnginePage::loadFinished, &loop, &QEventLoop::quit);
        page.setHtml("<script>window.answer = () => {}</script>");
        loop.exec();
    }

    void ResolveRaw(const JsRequestContext&, const std::string& json) override {
        script = "window['answer'](" + QString::fromStdString(json) + ")";
        RunScript();
        loop.quit();
    }
    void RunScript() { page.runJavaScript(script); }

    QWebEnginePage page;
    QEventLoop loop;
    QString script;
};

void FillRooms(CChatDB& store) {
    Json::Value rooms;
    for (int room = 0; room < kRooms; ++room) {
        Json::Value event = MakeRoomEvent(room);
        for (int member = 0; member < kMembers - 4; ++member) {
            Json::Value& other = event["channelMembers"].append(event["channelMembers"][0]);
            other["userId"] = Numbered("u", (room * 37 + member) % kPeople);
        }
        rooms.append(std::move(event));
    }
    store.RunInTransaction([&] { return !store.ApplyChannelEvents(rooms, kOwnUser).failed; });
}

void Measure(const char* figure, const std::function<void(CChannelSyncHandler& channels)>& ask) {
    ScriptedServers servers([](const std::string&, const Json::Value&) { return std::string("{}"); });
    servers.SignIn(kOwnUser);
    PageBridge bridge;
    CChannelCache cache;
    CUserDirectory directory;
    for (int number = 0; number < kPeople; ++number) {
        Json::Value user = MakeUser(number);
        const std::string userId = user["userId"].asString();
        directory.UpsertUser(userId, std::move(user));
    }
    CChannelSyncHandler channels(cache, directory);
    channels.SetBridge(&bridge);
    channels.SetRouter(&servers.router);
    channels.SetReadyCallback([&](const QString& name) {
        if (name == "chatReady") bridge.loop.quit();
    });
    channels.StartChannelSync();
    bridge.loop.exec();

    std::vector<double> ours, bare;
    for (int question = 0; question < kQuestions; ++question) {
        directory.MergeUser(Numbered("u", question), Json::objectValue);  // the names are asked for anew
        TakeLongestEvent();
        const double asking = MillisecondsOf([&] { ask(channels); });
        bridge.loop.exec();
        ours.push_back(std::max(asking, TakeLongestEvent()));
        bare.push_back(MillisecondsOf([&] { bridge.RunScript(); }));
    }
    PrintRow(figure, Median(ours), Median(bare));
    PrintFigure(figure, Median(ours), Median(bare));
    channels.Reset();
}

}  // namespace

void MeasureRoomQuestions() {
    std::printf("The UI thread held by a page's question, in ms, median of %d\n", kQuestions);
    FillRooms(OpenNewAccount<CChatDB>(kOwnUser));
    Measure("room-list", [](CChannelSyncHandler& channels) { channels.getChannelList({}, {}); });

    FillRoom(OpenNewAccount<CChatDB>(kOwnUser));
    Json::Value request;
    request["channelCode"] = MakeCode("CH", 0);
    Measure("unread-room", [&](CChannelSyncHandler& channels) { channels.getChannel({}, request); });
}
