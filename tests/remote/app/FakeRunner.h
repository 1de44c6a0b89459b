// The runner's ends of all method channels in a test's hands: it hears what the screens ask, and tells them
// what a session would. No relay, no capture.
//
//     FakeRunner runner;
//     rc::RemoteCore core(runner.channels.core.GetAppEnd());
//     runner.TellState("connected", "", "이두리");
//     runner.WaitForCall("stop");
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <utility>

#include "remote/common/MethodChannel.h"
#include "tests/WaitUntil.h"

class FakeRunner {
public:
    FakeRunner() {
        for (rc::MethodChannel* channel :
             {&channels.scheme, &channels.core, &channels.tray, &channels.webrtc}) {
            channel->GetRunnerEnd().SetHandler(
                [this](const std::string& method, const rcjson::Value& arguments, const auto& reply) {
                    calls[method] = arguments;
                    reply(answers[method]);
                });
        }
    }

    rc::MethodChannels channels;
    std::map<std::string, rcjson::Value> calls;       // the latest of each name, until WaitForCall takes it
    std::map<std::string, rc::MethodAnswer> answers;  // to calls that need one

    // The arguments of the screens' latest call of that name.
    rcjson::Value WaitForCall(const std::string& method) {
        EXPECT_TRUE(WaitUntil([&] { return calls.contains(method); })) << method;
        const auto call = calls.extract(method);
        return call ? call.mapped() : rcjson::Value();
    }

    // ---- What happens. Each returns when the screens have heard it.

    void TellState(const char* state, const char* detail = "", const char* peer = "") {
        TellState({{"state", state}, {"detail", detail}, {"peer", peer}, {"ownDevice", false}});
    }
    void TellState(rcjson::Object report) { Tell(channels.core, "onState", std::move(report)); }

    // The files of whoever sees this PC, and those of the viewer.
    void TellHostFileEvent(rcjson::Object event) { Tell(channels.core, "onFileEvent", std::move(event)); }
    void TellViewerFileEvent(rcjson::Object event) { Tell(channels.scheme, "onFileEvent", std::move(event)); }

    void TellLaunch(rcjson::Object launch) { Tell(channels.scheme, "onLaunch", std::move(launch)); }
    void TellViewerEvent(int64_t generation, const char* result, int64_t code = 0, const char* detail = "") {
        Tell(channels.scheme, "onViewerEvent",
             {{"gen", generation}, {"result", result}, {"code", code}, {"detail", detail}});
    }
    void TellGuest(rcjson::Object guest) { Tell(channels.scheme, "onGuestInfo", std::move(guest)); }

    static rcjson::Object MakeOffer(int askId = 7, const char* direction = "in") {
        return {{"kind", "ask"},         {"askId", askId},    {"direction", direction},
                {"fileCount", 2},        {"peer", "이두리"},  {"names", rcjson::Array{"보고서.pdf", "사진"}},
                {"totalBytes", 3500000}, {"mode", "explicit"}};
    }
    static rcjson::Object MakeProgress(int seq, const char* outcome = "") {
        return {{"kind", "progress"}, {"transferId", 1}, {"token", "a"},     {"direction", "send"},
                {"seq", seq},         {"done", 1200000}, {"total", 3500000}, {"outcome", outcome}};
    }

private:
    static void Tell(rc::MethodChannel& channel, const char* method, rcjson::Object arguments) {
        bool isHeard = false;
        channel.GetRunnerEnd().Invoke(method, std::move(arguments), [&](const auto&) { isHeard = true; });
        EXPECT_TRUE(WaitUntil([&] { return isHeard; })) << method;
    }
};
