// For how long a page that reads rooms keeps the UI thread from everything else, beside the time that it
// takes a bare web page to run the same answer; and for how long a push about many members does.
#include <QEventLoop>
#include <QWebEnginePage>

#include "bench/Account.h"
#include "bench/Figures.h"
#include "bench/ScriptedServers.h"
#include "bench/chat/ChatBench.h"
#include "bench/chat/Histories.h"
#include "bench/directory/People.h"
#include "messenger/channels/RoomHandler.h"
#include "messenger/net/KelCommands.h"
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

// Each with other people.
void FillRooms(CChatDB& store, int count, unsigned members) {
    Json::Value rooms;
    for (int room = 0; room < count; ++room) {
        Json::Value event = MakeRoomEvent(room);
        Json::Value& listed = event["channelMembers"];
        for (int person = room * 37; listed.size() < members; ++person) {
            listed.append(listed[0])["userId"] = Numbered("u", person % kPeople);
        }
        rooms.append(std::move(event));
    }
    store.RunInTransaction([&] { return !store.ApplyChannelEvents(rooms, kOwnUser).failed; });
}

// A session whose rooms are there, and whose people are all known.
struct Session {
    Session() {
        servers.SignIn(kOwnUser);
        for (int number = 0; number < kPeople; ++number) {
            Json::Value user = MakeUser(number);
            const std::string userId = user["userId"].asString();
            directory.UpsertUser(userId, std::move(user));
        }
        for (ICommandHandler* handler : std::initializer_list<ICommandHandler*>{&channels, &rooms}) {
            handler->SetBridge(&bridge);
            handler->SetRouter(&servers.router);
        }
        channels.SetReadyCallback([&](const QString& name) {
            if (name == "chatReady") bridge.loop.quit();
        });
        channels.StartChannelSync();
        bridge.loop.exec();
    }
    ~Session() { channels.Reset(); }

    ScriptedServers servers{[](const std::string&, const Json::Value&) { return std::string("{}"); }};
    PageBridge bridge;
    CChannelCache cache;
    CUserDirectory directory;
    CChannelSyncHandler channels{cache};
    CRoomHandler rooms{cache, directory, channels};
};

void Print(const char* figure, const std::vector<double>& ours, const std::vector<double>& bare) {
    PrintRow(figure, Median(ours), Median(bare));
    PrintFigure(figure, Median(ours), Median(bare));
}

void Measure(const char* figure, const std::function<void(CRoomHandler& rooms)>& ask) {
    Session session;
    std::vector<double> ours, bare;
    for (int question = 0; question < kQuestions; ++question) {
        session.directory.MergeUser(Numbered("u", question), Json::objectValue);  // a new status, say
        TakeLongestEvent();
        const double asking = MillisecondsOf([&] { ask(session.rooms); });
        session.bridge.loop.exec();
        ours.push_back(std::max(asking, TakeLongestEvent()));
        bare.push_back(MillisecondsOf([&] { session.bridge.RunScript(); }));
    }
    Print(figure, ours, bare);
}

// Many leave a large room at once, and come back for the next round. Bare: their names are read.
void MeasureManyLeave() {
    constexpr int kAll = 5000, kLeaving = 1000, kRounds = 5;
    FillRooms(OpenNewAccount<CChatDB>(kOwnUser), 1, kAll);
    Session session;
    Json::Value push;
    push["channelCode"] = MakeCode("CH", 0);
    for (int person = 0; person < kLeaving; ++person) push["users"].append(Numbered("u", person));
    const std::string text = JsonToUtf8(push);

    std::vector<double> ours, bare;
    for (int round = 0; round < kRounds; ++round) {
        ours.push_back(
            MillisecondsOf([&] { session.channels.OnPush(KelPush::RemoveChannelMemberEvent, push); }));
        const int rest = session.cache.GetMemberCount(JsonGetCString(push, "channelCode"));
        if (rest != kAll - kLeaving) qFatal("%d are still there", rest);
        session.channels.OnPush(KelPush::AddChannelMemberEvent, push);
        bare.push_back(MillisecondsOf([&] { ParseJsonUtf8(text); }));
    }
    Print("many-leave", ours, bare);
}

}  // namespace

void MeasureRoomQuestions() {
    std::printf("The UI thread held by a page's question or a push, in ms\n");
    CChatDB& store = OpenNewAccount<CChatDB>(kOwnUser);
    FillRooms(store, kRooms, kMembers);
    store.Exec("INSERT INTO channelOffsets SELECT channelCode, userId, registDate FROM channelMembers");
    Measure("room-list", [](CRoomHandler& rooms) { rooms.getChannelList({}, {}); });
    Measure("summaries", [](CRoomHandler& rooms) { rooms.getChannelSummaries({}, {}); });

    FillRoom(OpenNewAccount<CChatDB>(kOwnUser));
    Json::Value request;
    request["channelCode"] = MakeCode("CH", 0);
    Measure("unread-room", [&](CRoomHandler& rooms) { rooms.getChannel({}, request); });
    MeasureManyLeave();
}
