// All that may happen on a course.

#include <algorithm>

#include "messenger/common/Json.h"
#include "platform/Clock.h"
#include "tests/messenger/bridge/Course.h"

using namespace std::chrono_literals;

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

// ---- What people do

void Course::PickChat() {
    const Json::Value& chats = server_.rooms[Choose(2) ? "r1" : "r2"].chats;
    chat_ = chats[chats.size() - 1 - Choose(std::min(4u, chats.size()))];
    request_ = Fill(R"({"channelCode":$,"chatCode":$,"contents":$,"reaction":$})",
                    {chat_["channelCode"], chat_["chatCode"], "글 " + std::to_string(Choose(1000)),
                     Choose(2) ? "👍" : "❤"});
}

Course::Change Course::PickChange() {
    static const std::vector<Change> changes = {{"toggleReaction", "ReactionChat"},
                                                {"toggleReaction", "ReactionChat"},
                                                {"sendChat", "SendChat"},
                                                {"modChat", "ModChat"},
                                                {"deleteChat", "DeleteChat"},
                                                {"pinMessage", "PinMessage"},
                                                {"readChat", "ReadChat"}};
    return changes[Choose(changes.size())];
}

void Course::ColleagueChangesSomething() {
    const std::string colleague =
        chat_["sendUserId"] == ModelServer::kUser ? "u3" : chat_["sendUserId"].asString();
    const std::string command = PickChange().second;
    Note(colleague + " asks for " + command, request_);
    server_.Serve(colleague, command, request_);
}

Json::Value Course::UserAsks(const char* action) {
    const Json::Value shown =
        program_->Ask(Fill(R"({"action":"getChatList","channelCode":$})", {chat_["channelCode"]}));
    const auto isChat = [&](const Json::Value& chat) { return chat["chatCode"] == chat_["chatCode"]; };
    if (std::ranges::none_of(shown["chats"], isChat)) return {};
    request_["action"] = action;
    Note("the user asks", request_);
    return program_->Ask(request_);
}

void Course::UserChangesSomething() {
    UserAsks(PickChange().first);
}

// Only this machine knows of it.
void Course::UserPinsForHimself() {
    request_["scope"] = "me";
    const bool isDone = !UserAsks("pinMessage").isNull();
    if (isDone) ownPins_.insert(chat_["chatCode"].asString());
}

void Course::SomebodyComesOrGoes() {
    const std::string member = Choose(3) ? ModelServer::kUser : "u3";
    Note(member + " comes or goes", chat_["channelCode"]);
    server_.MoveMember(chat_["channelCode"].asString(), member);
}

void Course::UserIsTakenOutAndIn() {
    const std::string code = chat_["channelCode"].asString();
    Note("the user is taken out and in, and u2 writes", chat_["channelCode"]);
    server_.MoveMember(code, ModelServer::kUser);
    server_.MoveMember(code, ModelServer::kUser);
    server_.Serve("u2", "SendChat", request_);
}

// ---- The same in the user's boxes

Course::Change Course::PickBoxChange() {
    const auto& items = server_.items;
    const ModelServer::Item& item = items[items.size() - 1 - Choose(std::min<size_t>(6, items.size()))];
    request_ = Fill(R"({"messageCode":$,"notiCode":$,"contents":$,"receivers":[{"list":[{"key":"u2"}]}]})",
                    {item.code, item.code, "쪽지 " + std::to_string(Choose(1000))});
    static const std::vector<Change> ofNotes = {{"sendMessage", "SendMessage"},
                                                {"readMessage", "ReadMessage"},
                                                {"readAllMessages", "SendMessage"},
                                                {"deleteMessage", "DeleteMessage"},
                                                {"retrieveMessage", "RetrieveMessage"}};
    static const std::vector<Change> ofNotifications = {{"readNoti", "ReadNoti"},
                                                        {"readAllNotis", "ReadAllNoti"},
                                                        {"deleteNoti", "DeleteNoti"},
                                                        {"readNoti", "Notification"},
                                                        {"deleteNoti", "Notification"}};
    return (item.isNote ? ofNotes : ofNotifications)[Choose(5)];
}

void Course::BoxesChangeElsewhere() {
    const std::string command = PickBoxChange().second;
    const std::string device = Choose(2) ? "u2" : ModelServer::kUsersPhone;
    Note(device + " asks for " + command, request_);
    server_.Serve(device, command, request_);
}

// Unless his page doesn't show it yet.
void Course::UserChangesBoxes() {
    request_["action"] = PickBoxChange().first;
    const std::string code = request_["messageCode"].asString();
    const auto isIt = [&](const std::string& line) { return line.starts_with(code); };
    if (std::ranges::none_of(DescribeShownBoxes(), isIt)) return;
    Note("the user asks", request_);
    program_->Ask(request_);
}

// ---- What happens on the way

void Course::SomethingArrives() {
    Note("something arrives");
    MoveOn(Fate::Arrives);
}

void Course::SomethingGetsLost() {
    Note("a request or its answer gets lost");
    MoveOn(Fate::GetsLost);
}

void Course::AllArrives() {
    Note("all arrives");
    LetAllArrive();
}

void Course::LineBreaks() {
    Note("the line breaks");
    server_.pushes.clear();
    if (!server_.isConnected) return;
    program_->servers.LoseConnection();
    sinceBreak_ = 0ms;
}

void Course::SecondsPass() {
    Note("some seconds pass");
    Wait(1s * (1 + Choose(12)));
}

// The line outlives it.
void Course::MachineSleeps() {
    Note("the machine sleeps");
    program_->clock.SetUnixMs(UnixMs() + 60'000);
    program_->WakeUp();
}

void Course::PageAsksForRepair() {
    static const std::vector<const char*> domains = {"chat", "message", "noti"};
    const char* domain = domains[Choose(domains.size())];
    Note("a page asks for a repair", domain);
    program_->Ask(Fill(R"({"action":"repairSync","domains":[$]})", {domain}));
}

void Course::RepairIsCutOff() {
    PageAsksForRepair();
    for (unsigned count = 1 + Choose(16); count > 0; --count) MoveOn(Fate::Arrives);
    Choose(2) ? LineBreaks() : ProgramIsKilled();
}

void Course::ProgramIsKilled() {
    Note("the program is killed, and starts anew");
    unixMs_ = UnixMs();
    program_->BeKilled();
    program_.reset();
    requests_.clear();
    server_.pushes.clear();
    server_.isConnected = false;
    Start();
}
