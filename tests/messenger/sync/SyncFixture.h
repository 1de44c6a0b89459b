// The sync engine with a real store, a small adapter for each domain, and the server in the test's hands:
//
//     PutCursor("msg", 5);
//     engine.Reconcile("msg", Tell("msg"));
//     EXPECT_EQ(Await("GetCommDiff")["after"], "5");
//     Reply("GetCommDiff", R"("events": [{"seq": 6, "key": "a", "text": "hello"}], "coveredTo": 6)");
//     AwaitTold("msg ok");
//     EXPECT_THAT(store->GetItems("msg"), ElementsAre("a=hello"));
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <string>
#include <utility>
#include <vector>

#include "messenger/store/DbReply.h"
#include "messenger/sync/SyncSeqEngine.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/messenger/sync/ItemStore.h"

class SyncFixture : public HandlerFixture {
protected:
    // With other adapters than those of ItemStore.h, for the account's own stores (HandlerFixture.h).
    explicit SyncFixture(CSyncSeqEngine::AdapterFinder findAdapter = {})
        : engine(
              servers.router, findAdapter ? findAdapter : [this](const std::string& domain) {
                  return FindItemAdapter(domain);
              }) {
        engine.SetOnApplied(
            [this](const std::string& domain, const SyncSeqAfter&) { told.push_back("applied " + domain); });
        engine.SetOnDomainChanged([this](const std::string& domain) { told.push_back("changed " + domain); });
        servers.SignIn("me");
        BeginAnew();
    }
    ~SyncFixture() override { WaitForPendingDbJobs(5000); }  // they use the adapters

    // Another connection that serves all domains. Nothing of the one before is left.
    void BeginAnew() {
        engine.OnHiResponse(
            ParseJsonUtf8(R"({"v": 1, "domains": ["msg", "noti", "room", "uch", "sentread"]})"));
        servers.AnswerAllLate();
        TakeTold();
    }

    // ---- What the engine says, in order: "applied msg", "changed msg", and the completions made by Tell()
    // as "name ok", "name failed" or "name dropped".

    CSyncSeqEngine::Completion Tell(const std::string& name) {
        return [this, name](SyncSeqResult result) {
            static const std::array names = {" ok", " failed", " dropped"};
            told.push_back(name + names[static_cast<size_t>(result)]);
        };
    }
    std::vector<std::string> TakeTold() { return std::exchange(told, {}); }
    void AwaitTold(const std::string& line) {
        EXPECT_TRUE(WaitUntil([&] { return std::ranges::count(told, line) > 0; })) << "never told: " << line;
    }

    // ---- The server. Requests by the names of their commands: GetCommDiff, GetCommSnapshot, GetCommHeads,
    // and the same with Noti.

    // What comes next: the name of a request that waits, or else what was told last.
    std::string AwaitNext() {
        const auto findRequest = [this] {
            for (const char* command : {"GetCommDiff", "GetCommSnapshot", "GetCommHeads", "GetNotiDiff",
                                        "GetNotiSnapshot", "GetNotiHeads"}) {
                if (servers.IsWaiting(command)) return std::string(command);
            }
            return std::string();
        };
        EXPECT_TRUE(WaitUntil([&] { return !findRequest().empty() || !told.empty(); }));
        return findRequest().empty() && !told.empty() ? told.back() : findRequest();
    }
    // The body of the oldest one that waits; until it comes, the stores' threads are given time.
    Json::Value Await(const std::string& command) {
        EXPECT_TRUE(WaitUntil([&] { return servers.IsWaiting(command); })) << "never asked: " << command;
        return servers.GetWaiting(command);
    }
    // Answers it without an error, and with the "d", "s" and "g" of the request, unless the members say
    // otherwise.
    void Reply(const std::string& command, const std::string& members) {
        const Json::Value request = Await(command);
        Json::Value reply;
        reply["errorCode"] = 0;
        for (const char* name : {"d", "s", "g"}) {
            if (request.isMember(name)) reply[name] = request[name];
        }
        const Json::Value given = ParseJsonUtf8("{" + members + "}");
        ASSERT_TRUE(given.isObject()) << members;
        for (const std::string& name : given.getMemberNames()) reply[name] = given[name];
        servers.Answer(command, JsonToUtf8(reply));
    }

    // ---- The store

    void PutCursor(const std::string& stream, int64_t seq, const std::string& state = "LIVE") {
        ASSERT_TRUE(store->PutSyncStream({.stream = stream, .gen = "g1", .seq = seq, .state = state}, 1));
    }
    // "LIVE 5", or "none".
    std::string GetCursor(const std::string& stream) {
        std::optional<SyncStreamRow> row;
        EXPECT_TRUE(store->ReadSyncStream(stream, row));
        return row ? row->state + " " + std::to_string(row->seq) : "none";
    }

    // Returns when the engine has nothing more to do before the server answers or time passes: between two of
    // those, a flow takes no more than these many steps on the stores.
    void Settle() {
        for (int step = 0; step < 4; ++step) {
            int open = 3;
            for (const auto lane : {DBQueue::Lane::Chat, DBQueue::Lane::Noti, DBQueue::Lane::Message}) {
                PostDbJobWithReply(
                    anchor.GetTarget(), lane, [] {}, [&open] { --open; });
            }
            ASSERT_TRUE(WaitUntil([&] { return open == 0; }));
        }
    }

    TemporaryStore<ItemStore> store;
    ItemAdapter msg{"msg", *store};
    ItemAdapter noti{"noti", *store};
    ItemAdapter room{"room", *store};
    ItemAdapter uch{"uch", *store};
    ItemAdapter sentread{"sentread", *store};

    std::vector<std::string> told;
    CSyncSeqEngine engine;
    UiAnchor anchor;

private:
    const ISyncSeqAdapter* FindItemAdapter(const std::string& domain) const {
        for (const ItemAdapter* adapter : {&msg, &noti, &room, &uch, &sentread}) {
            if (adapter->Domain() == domain) return adapter;
        }
        return nullptr;
    }
};
