// The first synchronisation of many rooms with all their chats, in each of the two ways, beside the same
// pages given straight to the store, and ("-plain") beside the same chats in nothing but prepared inserts on
// a file without key and triggers. The server answers at once.
#include <QEventLoop>
#include <QTemporaryDir>
#include <map>

#include "bench/Account.h"
#include "bench/BareStore.h"
#include "bench/Figures.h"
#include "bench/ScriptedServers.h"
#include "bench/chat/ChatBench.h"
#include "bench/chat/Histories.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/store/DBMgr.h"
#include "messenger/sync/SyncSeqEngine.h"
#include "tests/messenger/page/FakeJsBridge.h"

namespace {

constexpr int kRooms = 500;
constexpr int kChatsInARoom = 200;
constexpr int kChats = kRooms * kChatsInARoom;
constexpr int kRounds = 2;

// Everything that the server answers, by what it is asked for.
using Script = std::map<std::string, Json::Value>;

Json::Value MakeRoomList() {
    Json::Value rooms = Json::arrayValue;
    for (int room = 0; room < kRooms; ++room) rooms.append(MakeRoomEvent(room));
    return rooms;
}

// ---- The ordinary way: pages through the list of rooms, and through the chats of all rooms by time

constexpr int kRoomsOnAPage = 200;
constexpr int kChatsOnAPage = 1000;

// Each chat in the room after that of the chat before.
Json::Value MakeChatByTime(int index) {
    return MakeChat(index, index % kRooms);
}

Json::Value MakeEventPage(int begin, int end, int total, Json::Value (*makeEvent)(int number)) {
    Json::Value page;
    for (int number = begin; number < end; ++number) page["events"].append(makeEvent(number));
    page["lastEventId"] = end;
    page["hasMore"] = end < total;
    return page;
}

Script WriteOrdinaryScript() {
    Script script;
    for (int begin = 0; begin < kRooms; begin += kRoomsOnAPage) {
        const int end = std::min(begin + kRoomsOnAPage, kRooms);
        Json::Value& page = script["/api/comm/syncchannel " + std::to_string(begin)] =
            MakeEventPage(begin, end, kRooms, MakeRoomEvent);
        page["snapshot"] = true;
    }
    for (int begin = 0; begin < kChats; begin += kChatsOnAPage) {
        script["/api/comm/syncchat " + std::to_string(begin)] =
            MakeEventPage(begin, begin + kChatsOnAPage, kChats,
                          [](int number) { return MakeChatEvent(number, number % kRooms); });
    }
    return script;
}

std::string FindOrdinaryPage(const std::string& path, const Json::Value& request) {
    const char* cursor = path == "/api/comm/syncchat" ? "chatEventOffset" : "channelEventOffset";
    return path + " " + std::to_string(JsonGetInt64(request, cursor));
}

void StoreOrdinary(CChatDB& store, const Script& script) {
    for (const char* path : {"/api/comm/syncchannel ", "/api/comm/syncchat "}) {
        for (int64_t cursor = 0; script.contains(path + std::to_string(cursor));) {
            const Json::Value& page = script.at(path + std::to_string(cursor));
            store.RunInTransaction([&] {
                if (page.isMember("snapshot")) {
                    store.ApplyChannelEvents(page["events"], kOwnUser);
                } else {
                    store.ApplyChatEvents(page["events"], kOwnUser);
                }
                return true;
            });
            cursor = page["lastEventId"].asInt64();
        }
    }
}

void StartOrdinary(CChannelSyncHandler& channels, CSyncSeqEngine&) {
    channels.StartChannelSync();
}

// ---- The sequence way: a snapshot of the list of rooms, one of each room, and what has changed since

Json::Value MakeChatByRoom(int index) {
    const int room = index / kChatsInARoom;
    return MakeChat(index % kChatsInARoom * kRooms + room, room);
}

Json::Value MakeSnapshot(const char* domain, const std::string& room, Json::Value items) {
    Json::Value page;
    page["errorCode"] = 0;
    page["d"] = domain;
    if (!room.empty()) page["s"] = room;
    page["g"] = "g1";
    page["baseSeq"] = items.size();
    page["authoritativeFrom"] = Json::Int64(kFounded);
    page["mrv"] = "";
    page["reads"] = page["tombstones"] = Json::arrayValue;
    page["complete"] = true;
    int seq = 0;
    for (Json::Value& item : items) item["seq"] = item["iv"] = ++seq;
    page["items"] = std::move(items);
    return page;
}

Script WriteSequenceScript() {
    Script script;
    script["/api/comm/syncseq/snapshot "] = MakeSnapshot("uch", "", MakeRoomList());
    Json::Value& heads = script["/api/comm/syncseq/heads "];
    heads["errorCode"] = 0;
    heads["streams"] = Json::arrayValue;
    for (int room = 0; room < kRooms; ++room) {
        const std::string code = MakeCode("CH", room);
        heads["discovered"][room]["s"] = code;
        Json::Value chats;
        for (int chat = 0; chat < kChatsInARoom; ++chat) {
            chats.append(MakeChatEvent(chat * kRooms + room, room));
        }
        script["/api/comm/syncseq/snapshot " + code] = MakeSnapshot("room", code, std::move(chats));
    }
    for (const auto& [name, page] : Script(script)) {
        if (!page.isMember("baseSeq")) continue;
        Json::Value& difference = script["/api/comm/syncseq/diff " + JsonGetString(page, "s")];
        for (const char* member : {"errorCode", "d", "s", "g"}) {
            if (page.isMember(member)) difference[member] = page[member];
        }
        difference["events"] = Json::arrayValue;
        difference["coveredTo"] = page["baseSeq"];
        difference["hasMore"] = false;
    }
    return script;
}

std::string FindSequencePage(const std::string& path, const Json::Value& request) {
    return path + " " + JsonGetString(request, "s");
}

void StoreSequence(CChatDB& store, const Script& script) {
    const std::string path = "/api/comm/syncseq/snapshot ";
    const Json::Value& list = script.at(path);
    store.RunRepeatableTransaction([&] {
        RoomChangeSet changes;
        return store.ApplyRoomListSnapshot(list["items"], list["reads"], kOwnUser, kFounded, changes);
    });
    for (int room = 0; room < kRooms; ++room) {
        const std::string code = MakeCode("CH", room);
        const Json::Value& page = script.at(path + code);
        const RoomSnapshot snapshot{kFounded, ServerNowMs(), page["items"], page["reads"],
                                    page["tombstones"]};
        store.RunRepeatableTransaction([&] {
            RoomChangeSet changes;
            return store.ApplyRoomSnapshot(code, snapshot, kOwnUser, changes);
        });
    }
}

void StartSequence(CChannelSyncHandler& channels, CSyncSeqEngine& engine) {
    engine.SetOnApplied(
        [&](const std::string&, const SyncSeqAfter& after) { channels.ApplySeqRoomRows(after); });
    engine.OnHiResponse(ParseJsonUtf8(R"({"v": 1, "domains": ["room", "uch"]})"));
    channels.CancelChatRepairForSeqSync();
    engine.Reconcile("uch", [&](SyncSeqResult list) {
        channels.OnSeqRoomListCaughtUp(list == SyncSeqResult::Ok, [&] {
            engine.ReconcileRooms(
                [&](SyncSeqResult rooms) { channels.OnSeqRoomsCaughtUp(rooms == SyncSeqResult::Ok); });
        });
    });
}

// ---- Both

struct Way {
    const char* figure;
    Script (*writeScript)();
    std::string (*findPage)(const std::string& path, const Json::Value& request);
    void (*start)(CChannelSyncHandler& channels, CSyncSeqEngine& engine);
    void (*store)(CChatDB& store, const Script& script);
    // Of the bare inserts, as the store does it:
    int chatsOnAPage;
    Json::Value (*makeChat)(int index);
    const char* synchronous;
};

void CheckStored(CChatDB& store) {
    const auto count = store.Query("SELECT (SELECT COUNT(*) FROM channels), (SELECT COUNT(*) FROM chats)");
    if (!count || count->at(0)[0] != std::to_string(kRooms) || count->at(0)[1] != std::to_string(kChats)) {
        qFatal("Not all is stored: %s rooms, %s chats", count->at(0)[0].c_str(), count->at(0)[1].c_str());
    }
}

// Seconds from the session's start until the pages hear that the chats are there.
double Synchronise(const Way& way, const std::map<std::string, std::string>& answers) {
    CChatDB& store = OpenNewAccount<CChatDB>(kOwnUser);
    ScriptedServers servers([&](const std::string& path, const Json::Value& request) {
        const auto answer = answers.find(way.findPage(path, request));
        return answer == answers.end() ? std::string("{}") : answer->second;
    });
    servers.SignIn(kOwnUser);
    FakeJsBridge bridge;
    CChannelCache cache;
    CSyncSeqEngine engine(servers.router);
    CChannelSyncHandler channels(cache);
    channels.SetBridge(&bridge);
    channels.SetRouter(&servers.router);
    QEventLoop loop;
    channels.SetReadyCallback([&](const QString& name) {
        if (name == "chatReady") loop.quit();
    });
    const double time = MillisecondsOf([&] {
        way.start(channels, engine);
        loop.exec();
    });
    CheckStored(store);
    channels.Reset();
    engine.OnDisconnected();
    return time / 1000;
}

double StoreDirectly(const Way& way, const Script& script) {
    CChatDB& store = OpenNewAccount<CChatDB>(kOwnUser);
    const double time = MillisecondsOf([&] { way.store(store, script); });
    CheckStored(store);
    return time / 1000;
}

double InsertIntoPlainFile(const Way& way) {
    const QTemporaryDir folder;
    BareStore store({folder.filePath("chats.db"), folder.filePath("template.db"), kOwnUser},
                    BareStore::File::Plain);
    store.SetSynchronous(way.synchronous);
    double time = 0;
    for (int begin = 0; begin < kChats; begin += way.chatsOnAPage) {
        std::vector<BareChat> page;
        for (int index = begin; index < begin + way.chatsOnAPage; ++index) {
            page.emplace_back(way.makeChat(index));
        }
        time += MillisecondsOf([&] { store.Insert(page); });
    }
    return time / 1000;
}

void Measure(const Way& way) {
    const Script script = way.writeScript();
    std::map<std::string, std::string> answers;
    for (const auto& [name, page] : script) answers[name] = JsonToUtf8(page);

    double ours = 0, bare = 0, plain = 0;
    for (int round = 0; round < kRounds; ++round) {
        ours = std::max(ours, kChats / Synchronise(way, answers));
        bare = std::max(bare, kChats / StoreDirectly(way, script));
        plain = std::max(plain, kChats / InsertIntoPlainFile(way));
    }
    const std::string plainFigure = std::string(way.figure) + "-plain";
    for (const auto& [figure, other] : {std::pair(way.figure, bare), {plainFigure.c_str(), plain}}) {
        PrintRow(figure, ours, other);
        PrintFigure(figure, ours, other);
    }
}

}  // namespace

void MeasureFirstSync() {
    std::printf("First synchronisation of %d rooms with %d chats, in chats a second, the best of %d\n",
                kRooms, kChats, kRounds);
    Measure({"first-sync", WriteOrdinaryScript, FindOrdinaryPage, StartOrdinary, StoreOrdinary, kChatsOnAPage,
             MakeChatByTime, "FULL"});
    Measure({"first-sync-sequence", WriteSequenceScript, FindSequencePage, StartSequence, StoreSequence,
             kChatsInARoom, MakeChatByRoom, "NORMAL"});
}
