// After whatever has happened, the pages show what the server has. A course is a row of random steps:
// colleagues and the user write, react, delete, come and go, while answers and pushes are late or get lost,
// the line breaks and the program is killed. All of it happens in this process and on a clock that stands
// still, so a course always leads to the same end. One that fails is told without the steps that it doesn't
// need.
//
// The suite plays a few. To look for faults, play others, with the release build:
//
//     COURSES=1000-1999 build/release/bin/messenger_bridge_tests --gtest_filter='SameAsTheServer.*'

#include <iostream>
#include <random>
#include <set>

#include "messenger/store/MessageJson.h"
#include "tests/messenger/bridge/ModelServer.h"
#include "tests/messenger/bridge/SignInFixture.h"

using namespace std::chrono_literals;

namespace {

const std::string kUser = ModelServer::kUser;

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
    Json::Value Ask(Json::Value request) {
        page.scripts.clear();
        request["_callbackId"] = "a";
        page.SendMessage(JsonToCString(request));
        SettleDbJobs();
        const QString call = R"(window["_aResolve"]()";
        for (const QString& script : page.scripts) {
            const qsizetype begin = script.indexOf(call);
            if (begin >= 0) return ParseJsonText(script.mid(begin + call.size()).chopped(1));
        }
        return {};
    }

private:
    void TestBody() override {}
};

class Course {
public:
    using Lines = std::vector<std::string>;

    std::string told;  // what has happened

    explicit Course(ModelServer::Changes changes) : server_(changes) { Start(); }

    // The same number does the same, as far as that is possible after other steps.
    void Play(unsigned step) {
        LetPass(100ms);  // the server's changes each have a time of their own
        chance_.seed(step);
        chance_.discard(1);  // the first one follows the seed
        PickChat();
        unsigned lot = Choose(kWeights);
        for (const auto& [weight, play] : kSteps) {
            if (lot < weight) {
                (this->*play)();
                return Serve();
            }
            lot -= weight;
        }
    }

    // All that is late arrives, and the line stays up. Gives what differs then, or nothing.
    std::string End() {
        for (int quietSeconds = 0; quietSeconds < 40; ++quietSeconds) {
            if (!requests_.empty() || !server_.pushes.empty()) quietSeconds = 0;
            LetAllArrive();
            Wait(1s);
        }
        OpenBoxes();
        return Compare(DescribeServer(), DescribePages()) +
               Compare(DescribeServersBoxes(), DescribeShownBoxes());
    }

private:
    struct Step {
        unsigned weight;
        void (Course::*play)();
    };
    static const std::vector<Step> kSteps;
    static const unsigned kWeights;

    unsigned Choose(size_t count) { return chance_() % count; }
    void Note(const std::string& text, const Json::Value& more = {}) {
        told += "  " + text + (more.isNull() ? "" : " " + JsonToUtf8(more)) + "\n";
    }

    // ---- What people do

    // One of the newest, for the steps that take one.
    void PickChat() {
        const Json::Value& chats = server_.rooms[Choose(2) ? "r1" : "r2"].chats;
        chat_ = chats[chats.size() - 1 - Choose(std::min(4u, chats.size()))];
        request_ = Fill(R"({"channelCode":$,"chatCode":$,"contents":$,"reaction":$})",
                        {chat_["channelCode"], chat_["chatCode"], "글 " + std::to_string(Choose(1000)),
                         Choose(2) ? "👍" : "❤"});
    }
    std::pair<const char*, const char*> PickChange() {
        static const std::vector<std::pair<const char*, const char*>> changes = {
            {"toggleReaction", "ReactionChat"},
            {"toggleReaction", "ReactionChat"},
            {"sendChat", "SendChat"},
            {"modChat", "ModChat"},
            {"deleteChat", "DeleteChat"},
            {"pinMessage", "PinMessage"},
            {"readChat", "ReadChat"}};
        return changes[Choose(changes.size())];
    }
    void ColleagueChangesSomething() {
        const std::string colleague = chat_["sendUserId"] == kUser ? "u3" : chat_["sendUserId"].asString();
        const std::string command = PickChange().second;
        Note(colleague + " asks for " + command, request_);
        server_.Serve(colleague, command, request_);
    }
    // Unless his page doesn't show the chat yet.
    void UserAsks(
        const char* action, const std::function<void()>& then = [] {}) {
        const Json::Value shown =
            program_->Ask(Fill(R"({"action":"getChatList","channelCode":$})", {chat_["channelCode"]}));
        const auto isChat = [&](const Json::Value& chat) { return chat["chatCode"] == chat_["chatCode"]; };
        if (std::ranges::none_of(shown["chats"], isChat)) return;
        request_["action"] = action;
        Note("the user asks", request_);
        program_->Ask(request_);
        then();
    }
    void UserChangesSomething() { UserAsks(PickChange().first); }
    // Only this machine knows of it.
    void UserPinsForHimself() {
        request_["scope"] = "me";
        UserAsks("pinMessage", [this] { ownPins_.insert(chat_["chatCode"].asString()); });
    }
    void SomebodyComesOrGoes() {
        const std::string member = Choose(3) ? kUser : "u3";
        Note(member + " comes or goes", chat_["channelCode"]);
        server_.MoveMember(chat_["channelCode"].asString(), member);
    }
    void UserIsTakenOutAndIn() {
        const std::string code = chat_["channelCode"].asString();
        Note("the user is taken out and in, and u2 writes", chat_["channelCode"]);
        server_.MoveMember(code, kUser);
        server_.MoveMember(code, kUser);
        server_.Serve("u2", "SendChat", request_);
    }

    // ---- The same in the user's boxes

    // The contents of notes, and what is new of notifications, may come only then.
    void OpenBoxes() {
        program_->Ask(Fill(R"({"action":"syncMessage"})"));
        program_->Ask(Fill(R"({"action":"syncNoti"})"));
        Serve();
        LetAllArrive();
    }
    // Of one of the newest notes or notifications: what his page may ask for, and what others.
    std::pair<const char*, const char*> PickBoxChange() {
        const auto& items = server_.items;
        const ModelServer::Item& item = items[items.size() - 1 - Choose(std::min<size_t>(6, items.size()))];
        request_ =
            Fill(R"({"messageCode":$,"notiCode":$,"contents":$,"receivers":[{"list":[{"key":"u2"}]}]})",
                 {item.code, item.code, "쪽지 " + std::to_string(Choose(1000))});
        static const std::vector<std::pair<const char*, const char*>> ofNotes = {
            {"sendMessage", "SendMessage"},
            {"readMessage", "ReadMessage"},
            {"readAllMessages", "SendMessage"},
            {"deleteMessage", "DeleteMessage"},
            {"retrieveMessage", "RetrieveMessage"}};
        static const std::vector<std::pair<const char*, const char*>> ofNotifications = {
            {"readNoti", "ReadNoti"},
            {"readAllNotis", "ReadAllNoti"},
            {"deleteNoti", "DeleteNoti"},
            {"readNoti", "Notification"},
            {"deleteNoti", "Notification"}};
        return (item.isNote ? ofNotes : ofNotifications)[Choose(5)];
    }
    void BoxesChangeElsewhere() {
        const std::string command = PickBoxChange().second;
        const std::string device = Choose(2) ? "u2" : ModelServer::kUsersPhone;
        Note(device + " asks for " + command, request_);
        server_.Serve(device, command, request_);
    }
    // Unless his page doesn't show it yet.
    void UserChangesBoxes() {
        request_["action"] = PickBoxChange().first;
        const std::string code = request_["messageCode"].asString();
        const auto isIt = [&](const std::string& line) { return line.starts_with(code); };
        if (std::ranges::none_of(DescribeShownBoxes(), isIt)) return;
        Note("the user asks", request_);
        program_->Ask(request_);
    }

    // ---- What happens on the way

    void SomethingArrives() {
        Note("something arrives");
        MoveOn(Fate::Arrives);
    }
    void SomethingGetsLost() {
        Note("a request or its answer gets lost");
        MoveOn(Fate::GetsLost);
    }
    void AllArrives() {
        Note("all arrives");
        LetAllArrive();
    }
    void LineBreaks() {
        Note("the line breaks");
        server_.pushes.clear();
        if (!server_.isConnected) return;
        program_->servers.LoseConnection();
        sinceBreak_ = 0ms;
    }
    void SecondsPass() {
        Note("some seconds pass");
        Wait(1s * (1 + Choose(12)));
    }
    // The line outlives it.
    void MachineSleeps() {
        Note("the machine sleeps");
        program_->clock.SetUnixMs(UnixMs() + 60'000);
        program_->WakeUp();
    }
    void PageAsksForRepair() {
        static const std::vector<const char*> domains = {"chat", "message", "noti"};
        const char* domain = domains[Choose(domains.size())];
        Note("a page asks for a repair", domain);
        program_->Ask(Fill(R"({"action":"repairSync","domains":[$]})", {domain}));
    }
    void RepairIsCutOff() {
        PageAsksForRepair();
        for (unsigned count = 1 + Choose(16); count > 0; --count) MoveOn(Fate::Arrives);
        Choose(2) ? LineBreaks() : ProgramIsKilled();
    }
    void ProgramIsKilled() {
        Note("the program is killed, and starts anew");
        unixMs_ = UnixMs();
        program_->BeKilled();
        program_.reset();
        requests_.clear();
        server_.pushes.clear();
        server_.isConnected = false;
        Start();
    }

    void Start() {
        program_ = std::make_unique<Program>();
        if (unixMs_ > 0) program_->clock.SetUnixMs(unixMs_);
        attempt_ = 0;
        program_->Ask(Fill(R"({"action":"login","userId":"hana","password":"secret"})"));
        Serve();
    }

    // ---- The way between program and server

    struct Request {
        std::string command;
        Json::Value body;
        std::optional<std::string> answer = {};  // it is on its way back
    };

    // Answers what the program has asked since the last time. Only what concerns rooms, chats and the boxes
    // takes its time.
    void Serve() {
        const size_t waiting = requests_.size();
        while (true) {
            SettleDbJobs();
            FakeNetwork& network = program_->servers;
            if (std::exchange(attempt_, network.transport.attempt) != attempt_) network.Connect();
            const std::vector<std::string> asked = network.TakeAsked();
            server_.isConnected = program_->kelClient.IsSignedIn();
            if (asked.empty()) break;
            for (const std::string& text : asked) {
                const std::string command = text.substr(0, text.find(' '));
                const Json::Value body = ParseJsonUtf8(text.substr(command.size() + 1));
                const auto isOf = [&](const char* word) { return command.find(word) != std::string::npos; };
                const bool takesTime = isOf("Cha") || isOf("Message") || isOf("Noti") || isOf("GetComm");
                if (takesTime) {
                    requests_.push_back({command, body});
                } else {
                    network.Answer(command, JsonToUtf8(server_.Serve(kUser, command, body)));
                }
            }
        }
        // Lanes of different stores ask in any order.
        std::stable_sort(requests_.begin() + waiting, requests_.end(),
                         [](const Request& a, const Request& b) { return a.command < b.command; });
    }

    // The next push reaches the program, a request the server, or an answer the program.
    enum class Fate { Arrives, GetsLost };
    void MoveOn(Fate fate) {
        const size_t count = requests_.size() + !server_.pushes.empty();
        if (count == 0) return;
        const size_t chosen = Choose(count);
        if (chosen == requests_.size()) {
            const auto [code, push] = server_.pushes.front();
            server_.pushes.pop_front();
            program_->servers.Push(code, JsonToUtf8(push));
            return Serve();
        }
        // The network in the test's hands knows them by their names: the oldest of them is the first.
        const auto request = std::ranges::find(requests_, requests_[chosen].command, &Request::command);
        const bool isLost = fate == Fate::GetsLost;
        if (!request->answer && !isLost) {
            request->answer = JsonToUtf8(server_.Serve(kUser, request->command, request->body));
            return;
        }
        const Request answered = *request;
        requests_.erase(request);
        program_->servers.Answer(answered.command, isLost ? "" : *answered.answer, isLost ? 0 : 200);
        Serve();
    }
    void LetAllArrive() {
        while (!requests_.empty() || !server_.pushes.empty()) MoveOn(Fate::Arrives);
    }
    // The program would connect again after one to three seconds: always a little before that.
    void LetPass(std::chrono::milliseconds time) {
        program_->clock.Advance(time);
        sinceBreak_ += time;
        if (sinceBreak_ >= 900ms) program_->Reconnect();
    }
    void Wait(std::chrono::seconds time) {
        for (; time > 0s; time -= 1s) {
            LetPass(1s);
            Serve();
        }
    }

    // ---- The comparison: a line for each room and each chat. Deleted ones are left out: a program that
    // learns of a chat only after its end has no place for it, and its badge doesn't count it.

    static std::string Compare(const Lines& expected, const Lines& shown) {
        std::string difference;
        for (size_t i = 0; i < std::max(expected.size(), shown.size()); ++i) {
            const std::string has = i < expected.size() ? expected[i] : "";
            const std::string shows = i < shown.size() ? shown[i] : "";
            if (has != shows) difference += "  server " + has + "\n  pages  " + shows + "\n";
        }
        return difference;
    }
    static std::string DescribeRoom(const Json::Value& room, const std::set<std::string>& ownPins,
                                    int unread) {
        std::set<std::string> members;
        for (const Json::Value& member : room["channelMemberList"])
            members.insert(member["userId"].asString());
        std::string text = room["channelCode"].asString() + " unread " + std::to_string(unread) + " members";
        for (const std::string& member : members) text += " " + member;
        text += " pins";
        for (const Json::Value& pin : room["additional"]["pinnedMessages"]) {
            text += " " + pin["chatCode"].asString();
        }
        text += " own pins";
        for (const std::string& pin : ownPins) text += " " + pin;
        return text;
    }
    static std::string DescribeChat(const Json::Value& chat) {
        return chat["channelCode"].asString() + " " + chat["chatCode"].asString() + " " +
               chat["contents"].asString() + " " + JsonToUtf8(JsonGetMember(chat["additional"], "reactions"));
    }

    Lines DescribeServer() {
        Lines lines;
        for (const auto& [code, room] : server_.rooms) {
            if (server_.GetJoined(code) == 0) continue;
            Lines chats;
            std::set<std::string> ownPins;
            int unread = 0;
            for (const Json::Value& chat : room.chats) {
                if (!server_.IsSeen(chat) || chat["state"] == -1) continue;
                if (ownPins_.contains(chat["chatCode"].asString()))
                    ownPins.insert(chat["chatCode"].asString());
                unread += server_.IsUnread(chat);
                chats.push_back(DescribeChat(chat));
            }
            lines.push_back(DescribeRoom(server_.Describe(code), ownPins, unread));
            lines.insert(lines.end(), chats.begin(), chats.end());
        }
        return lines;
    }
    Lines DescribePages() {
        std::map<std::string, int> unread;
        const Json::Value summaries = program_->Ask(Fill(R"({"action":"getChannelSummaries"})"));
        for (const Json::Value& room : summaries["channels"]) {
            unread[room["channelCode"].asString()] = room["unreadCount"].asInt();
        }
        std::map<std::string, Lines> rooms;
        const Json::Value list = program_->Ask(Fill(R"({"action":"getChannelList"})"));
        for (const Json::Value& room : list["channels"]) {
            const std::string code = room["channelCode"].asString();
            std::set<std::string> ownPins;
            for (const Json::Value& pin : room["additional"]["localPins"]) {
                ownPins.insert(pin["chatCode"].asString());
            }
            Lines& lines = rooms[code];
            const Json::Value answer =
                program_->Ask(Fill(R"({"action":"getChatList","channelCode":$,"limit":1000})", {code}));
            for (const Json::Value& chat : answer["chats"]) {  // the newest first
                if (chat["state"] != -1) {
                    lines.push_back(DescribeChat(chat));
                } else if (server_.IsUnread(chat)) {
                    --unread[code];
                }
            }
            lines.push_back(DescribeRoom(room, ownPins, unread[code]));
            std::ranges::reverse(lines);
        }
        Lines all;
        for (const auto& [code, lines] : rooms) all.insert(all.end(), lines.begin(), lines.end());
        return all;
    }

    // And one for whatever is in a box.

    static std::string DescribeItem(const Json::Value& code, const Json::Value& contents, bool isRead) {
        return code.asString() + " " + contents.asString() + (isRead ? " read" : "");
    }
    Lines DescribeServersBoxes() const {
        Lines lines;
        for (const ModelServer::Item& item : server_.items) {
            if (!item.isGone) lines.push_back(DescribeItem(item.code, item.contents, item.readDate > 0));
        }
        return lines;
    }
    Lines DescribeShownBoxes() {
        Lines lines;
        const Json::Value notes = program_->Ask(Fill(R"({"action":"syncMessage"})"));
        for (const Json::Value& note : notes["messages"]) {
            const int state = note["state"].asInt();
            const Json::Value receivers = ParseJsonUtf8(note["receivers"].asString());
            const bool isRead = note["sendUserId"] == kUser
                                    ? receivers[0]["list"][0]["readDate"].asInt64() > 0
                                    : (state & kMessageRead) != 0;
            if (state & kMessageRetrieved) continue;
            lines.push_back(DescribeItem(note["messageCode"], note["contents"], isRead));
        }
        const Json::Value others = program_->Ask(Fill(R"({"action":"loadMoreNotis","limit":200})"));
        for (const Json::Value& other : others["notis"]) {
            lines.push_back(DescribeItem(other["notiCode"], other["notiContents"], other["read"] == 1));
        }
        std::ranges::sort(lines);
        return lines;
    }

    std::minstd_rand chance_;
    std::unique_ptr<Program> program_;
    int64_t unixMs_ = 0;          // when it was killed
    ConnectAttempt attempt_ = 0;  // of the line
    std::chrono::milliseconds sinceBreak_ = 0ms;
    ModelServer server_;
    std::vector<Request> requests_;
    std::set<std::string> ownPins_;
    // Of this step:
    Json::Value chat_;
    Json::Value request_;
};

// With how often each comes.
const std::vector<Course::Step> Course::kSteps = {
    {12, &Course::ColleagueChangesSomething},
    {6, &Course::UserChangesSomething},
    {2, &Course::UserPinsForHimself},
    {8, &Course::BoxesChangeElsewhere},
    {5, &Course::UserChangesBoxes},
    {2, &Course::SomebodyComesOrGoes},
    {2, &Course::UserIsTakenOutAndIn},
    {4, &Course::SomethingArrives},
    {2, &Course::SomethingGetsLost},
    {4, &Course::AllArrives},
    {2, &Course::LineBreaks},
    {2, &Course::SecondsPass},
    {2, &Course::MachineSleeps},
    {1, &Course::PageAsksForRepair},
    {2, &Course::RepairIsCutOff},
    {1, &Course::ProgramIsKilled},
};
const unsigned Course::kWeights = [] {
    unsigned sum = 0;
    for (const Step& step : kSteps) sum += step.weight;
    return sum;
}();

using Steps = std::vector<unsigned>;

// What happened and what differs, or nothing.
std::string Play(ModelServer::Changes changes, const Steps& steps) {
    Course course(changes);
    for (const unsigned step : steps) course.Play(step);
    const std::string difference = course.End();
    return difference.empty() ? "" : course.told + difference;
}

// Leaves out what isn't needed to fail: the half first, single steps in the end.
std::string Shorten(ModelServer::Changes changes, Steps steps, std::string failure) {
    for (size_t length = steps.size() / 2; length > 0; length /= 2) {
        for (size_t begin = 0; begin < steps.size();) {
            Steps fewer = steps;
            fewer.erase(fewer.begin() + begin, fewer.begin() + std::min(begin + length, steps.size()));
            const std::string still = Play(changes, fewer);
            if (still.empty()) {
                begin += length;
            } else {
                steps = fewer;
                failure = still;
            }
        }
    }
    return failure;
}

void PlayCourses(ModelServer::Changes changes) {
    unsigned first = 1;
    unsigned last = 4;
    if (const char* courses = getenv("COURSES")) sscanf(courses, "%u-%u", &first, &last);
    for (unsigned number = first; number <= last; ++number) {
        std::mt19937 chance(number);
        Steps steps(100);
        std::ranges::generate(steps, [&] { return chance() % 1'000'000; });
        const std::string failure = Play(changes, steps);
        if (failure.empty()) continue;
        std::cout << "Course " << number << " fails, and is being shortened" << std::endl;
        ADD_FAILURE() << "course " << number << ":\n" << Shorten(changes, steps, failure);
    }
}

}  // namespace

TEST(SameAsTheServer, WithAllEventsInOneRow) {
    PlayCourses(ModelServer::Changes::InOneRow);
}

TEST(SameAsTheServer, WithNumberedChanges) {
    PlayCourses(ModelServer::Changes::Numbered);
}

TEST(SameAsTheServer, WithNumberedChangesThatOnlyTheOthersHearOf) {
    PlayCourses(ModelServer::Changes::NumberedForOthers);
}
