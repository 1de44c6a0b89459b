// The screens' WebRTC publisher, in a test: it does at once what the session wants, and notes it.
#pragma once

#include <string>
#include <vector>

#include "remote/runner/host/WebRtcPublisherBridge.h"

class ScriptedPublisher {
public:
    ScriptedPublisher() {
        channel_.GetAppEnd().SetHandler(
            [this](const std::string& method, const rcjson::Value& arguments, const auto& reply) {
                calls_.push_back({method, arguments});
                if (!isSilent) Do(method, arguments);
                reply(rc::MethodAnswer::Success());
            });
        Say("attach", {});
    }

    rc::WebRtcPublisherBridge& GetPort() { return port_; }

    void Say(const char* method, rcjson::Object arguments) {
        channel_.GetAppEnd().Invoke(method, std::move(arguments));
    }

    // What the last such call wanted; null before there was one.
    rcjson::Value GetLast(const std::string& method) const {
        rcjson::Value last;
        for (const auto& [name, arguments] : calls_) {
            if (name == method) last = arguments;
        }
        return last;
    }

    bool isSilent = false;  // does nothing, as one that hangs

private:
    void Do(const std::string& method, const rcjson::Value& arguments) {
        const rcjson::Value epoch = arguments.GetInt("epoch");
        if (method == "start") {
            const rcjson::Object offer{{"op", "publish"},
                                       {"scopeGeneration", arguments.GetInt("scopeGeneration")}};
            Say("publish", {{"epoch", epoch}, {"body", rcjson::Serialize(offer)}});
            Say("frame", {{"epoch", epoch}, {"width", 640}, {"height", 480}});
        } else if (method == "switchDisplay") {
            Say("switched", {{"epoch", epoch}, {"ok", true}});
        } else if (method == "configure") {
            rcjson::Object done = arguments.AsObject();
            done["ok"] = true;
            Say("configured", done);
        } else if (method == "signal") {
            rcjson::Value answer;
            rcjson::Parse(arguments.GetString("body"), answer);
            Say("answerApplied", {{"epoch", epoch},
                                  {"scopeGeneration", answer.GetInt("scopeGeneration")},
                                  {"revision", answer.GetString("id")}});
        }
    }

    rc::MethodChannel channel_;
    rc::WebRtcPublisherBridge port_{channel_.GetRunnerEnd()};
    std::vector<std::pair<std::string, rcjson::Value>> calls_;
};
