#include "tests/messenger/bridge/Course.h"

#include <algorithm>

#include "messenger/common/Json.h"
#include "platform/Clock.h"

using namespace std::chrono_literals;

Json::Value Program::Ask(Json::Value request) {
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

void Course::Play(unsigned step) {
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

std::string Course::End() {
    for (int quietSeconds = 0; quietSeconds < 40; ++quietSeconds) {
        if (!requests_.empty() || !server_.pushes.empty()) quietSeconds = 0;
        LetAllArrive();
        Wait(1s);
    }
    // The contents of notes, and what is new of notifications, may come only when the user opens them.
    program_->Ask(Fill(R"({"action":"syncMessage"})"));
    program_->Ask(Fill(R"({"action":"syncNoti"})"));
    Serve();
    LetAllArrive();
    return Compare();
}

void Course::Note(const std::string& text, const Json::Value& more) {
    told += "  " + text + (more.isNull() ? "" : " " + JsonToUtf8(more)) + "\n";
}

void Course::Start() {
    program_ = std::make_unique<Program>();
    if (unixMs_ > 0) program_->clock.SetUnixMs(unixMs_);
    attempt_ = 0;
    program_->Ask(Fill(R"({"action":"login","userId":"hana","password":"secret"})"));
    Serve();
}

// ---- The way between program and server

void Course::Serve() {
    const size_t waiting = requests_.size();
    while (true) {
        SettleDbJobs();
        FakeNetwork& network = program_->servers;
        if (attempt_ != network.transport.attempt) {
            attempt_ = network.transport.attempt;
            network.Connect();
        }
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
                network.Answer(command, JsonToUtf8(server_.Serve(ModelServer::kUser, command, body)));
            }
        }
    }
    // Lanes of different stores ask in any order.
    std::stable_sort(requests_.begin() + waiting, requests_.end(),
                     [](const Request& a, const Request& b) { return a.command < b.command; });
}

void Course::MoveOn(Fate fate) {
    const size_t count = requests_.size() + !server_.pushes.empty();
    if (count == 0) return;
    const size_t chosen = Choose(count);
    if (chosen == requests_.size()) return DeliverPush();
    // The network in the test's hands knows them by their names: the oldest of them is the first.
    const auto request = std::ranges::find(requests_, requests_[chosen].command, &Request::command);
    const bool isLost = fate == Fate::GetsLost;
    if (!request->answer && !isLost) {
        if (!server_.pushes.empty() && server_.TellsNoOrder(request->command)) return DeliverPush();
        request->answer = JsonToUtf8(server_.Serve(ModelServer::kUser, request->command, request->body));
        return;
    }
    const Request answered = *request;
    requests_.erase(request);
    program_->servers.Answer(answered.command, isLost ? "" : *answered.answer, isLost ? 0 : 200);
    Serve();
}

void Course::DeliverPush() {
    const auto [code, push] = server_.pushes.front();
    server_.pushes.pop_front();
    program_->servers.Push(code, JsonToUtf8(push));
    Serve();
}

void Course::LetAllArrive() {
    while (!requests_.empty() || !server_.pushes.empty()) MoveOn(Fate::Arrives);
}

// The program would connect again after one to three seconds: always a little before that.
void Course::LetPass(std::chrono::milliseconds time) {
    program_->clock.Advance(time);
    sinceBreak_ += time;
    if (sinceBreak_ >= 900ms) program_->Reconnect();
}

void Course::Wait(std::chrono::seconds time) {
    for (; time > 0s; time -= 1s) {
        LetPass(1s);
        Serve();
    }
}
