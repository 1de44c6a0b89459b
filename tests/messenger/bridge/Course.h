// A row of random steps: colleagues and the user write, react, delete, come and go, while answers and pushes
// are late or get lost, the line breaks and the program is killed. All of it happens in this process and on a
// clock that stands still, so a course always leads to the same end.
//
// A topic a file: Course.cpp (its begin and end, and the way between program and server), .Steps.cpp (all
// that may happen) and .Comparison.cpp (what the server has, and what the pages show).
#pragma once

#include <json/value.h>

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tests/messenger/bridge/ModelServer.h"
#include "tests/messenger/bridge/SignInFixture.h"

// The real one, but for its windows and its network.
class Program : public SignInFixture {
public:
    using SignInFixture::clock;
    using SignInFixture::kelClient;
    using SignInFixture::servers;

    // Its stores stay where they are.
    void BeKilled() {
        bridge.reset();
        DBMgr::GetInstance().CloseAccountStores();
    }
    void WakeUp() { Bridge().OnPowerResume(); }
    void Reconnect() { Bridge().ReconnectNow("the course goes on"); }

    // The answer, when it doesn't take the servers.
    Json::Value Ask(Json::Value request);

private:
    void TestBody() override {}
};

class Course {
public:
    std::string told;  // what has happened

    explicit Course(ModelServer::Changes changes) : server_(changes) { Start(); }

    // The same number does the same, as far as that is possible after other steps.
    void Play(unsigned step);

    // All that is late arrives, and the line stays up. Gives what differs then, or nothing.
    std::string End();

private:
    void Start();
    unsigned Choose(size_t count) { return chance_() % count; }
    void Note(const std::string& text, const Json::Value& more = {});

    // ---- The steps (.Steps.cpp)
    struct Step {
        unsigned weight;
        void (Course::*play)();
    };
    static const std::vector<Step> kSteps;
    static const unsigned kWeights;

    void PickChat();  // one of the newest, for the steps that take one
    // What the user's page may ask for, and what others.
    using Change = std::pair<const char*, const char*>;
    Change PickChange();
    void ColleagueChangesSomething();
    // Unless his page doesn't show the chat yet. The answer, when it doesn't take the servers.
    Json::Value UserAsks(const char* action);
    void UserChangesSomething();
    void UserPinsForHimself();
    void SomebodyComesOrGoes();
    void UserIsTakenOutAndIn();

    Change PickBoxChange();  // of one of the newest notes or notifications
    void BoxesChangeElsewhere();
    void UserChangesBoxes();

    void SomethingArrives();
    void SomethingGetsLost();
    void AllArrives();
    void LineBreaks();
    void SecondsPass();
    void MachineSleeps();
    void PageAsksForRepair();
    void RepairIsCutOff();
    void ProgramIsKilled();

    // ---- The way between program and server
    struct Request {
        std::string command;
        Json::Value body;
        std::optional<std::string> answer = {};  // it is on its way back
    };
    // Answers what the program has asked since the last time. Only what concerns rooms, chats and the boxes
    // takes its time.
    void Serve();
    // The next push reaches the program, a request the server, or an answer the program.
    enum class Fate { Arrives, GetsLost };
    void MoveOn(Fate fate);
    void DeliverPush();
    void LetAllArrive();
    void LetPass(std::chrono::milliseconds time);
    void Wait(std::chrono::seconds time);

    // ---- The comparison (.Comparison.cpp): a line for each room, each chat, and whatever is in a box
    using Lines = std::vector<std::string>;
    std::string Compare();  // what differs
    Lines DescribeServer();
    Lines DescribePages();
    Lines DescribeServersBoxes() const;
    Lines DescribeShownBoxes();

    std::minstd_rand chance_;
    std::unique_ptr<Program> program_;
    int64_t unixMs_ = 0;          // when it was killed
    ConnectAttempt attempt_ = 0;  // of the line
    std::chrono::milliseconds sinceBreak_{};
    ModelServer server_;
    std::vector<Request> requests_;
    std::set<std::string> ownPins_;
    // Of this step:
    Json::Value chat_;
    Json::Value request_;
};
