// The backend in a test's hands, without a network. A healthy one by itself: it signs in whoever asks, and
// holds each wait for 30 seconds. A test puts another answer in the place of one of them:
//
//     FakeBackend backend;
//     rc::OwnDeviceApi api(backend.GetTransport());
//     backend.answers["refresh"] = [](const auto&) { return FakeBackend::Reply{.status = 503}; };
#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "remote/app/own_device/OwnDeviceApi.h"

class FakeBackend {
public:
    struct Reply {
        int status = 200;
        rcjson::Object json{};
        std::chrono::milliseconds after{0};  // later than the request waits: it gets none
        std::string failure{};               // "dns", "connect", "tls", "closed", "other"
    };
    using Script = std::function<Reply(const rc::ApiRequest& request)>;

    // By the last word of the path: "register", "wait", "refresh", "logout", "redeem", "token", "initiate",
    // "status". "unregister" for a device that is deleted.
    std::map<std::string, Script> answers = {
        {"token", [this](const auto&) { return IssueTokens(); }},
        {"redeem", [this](const auto&) { return IssueTokens(); }},
        {"refresh",
         [this](const auto& request) {
             return liveTokens.erase(request.body->at("refreshToken").AsString()) > 0 ? IssueTokens()
                                                                                      : Reply{.status = 401};
         }},
        {"logout",
         [this](const auto& request) {
             liveTokens.erase(request.body->at("refreshToken").AsString());
             return Reply{.status = 204};
         }},
        {"initiate",
         [](const auto&) {
             return Reply{.json = {{"qrSessionId", "qr-1"}, {"qrUrl", "https://qr"}, {"pcNonce", "pc"}}};
         }},
        {"status",
         [](const auto&) {
             return Reply{.json = {{"status", "PENDING"}}};
         }},
        {"register", [](const auto&) { return Reply(); }},
        {"wait", [](const auto&) { return Reply{.after = std::chrono::seconds(30)}; }},
        {"unregister", [](const auto&) { return Reply{.status = 204}; }},
    };

    std::vector<rc::ApiRequest> requests;
    std::set<std::string> liveTokens;  // refresh tokens that still serve
    bool isRegistered = false;         // this PC, as its user's list has it

    rc::ApiTransport GetTransport() {
        return [this](rc::ApiRequest request) { return Answer(std::move(request)); };
    }

    int64_t CountRequests(const std::string& name) const {
        return std::ranges::count_if(requests, [&](const auto& request) { return GetName(request) == name; });
    }

    // A login, as a sign-in gives it.
    Reply IssueTokens() {
        const std::string number = std::to_string(++lastToken_);
        liveTokens.insert("refresh-" + number);
        return {.json = {{"accessToken", "access-" + number},
                         {"refreshToken", "refresh-" + number},
                         {"userId", "kim"},
                         {"userName", "김하나"},
                         {"expiresIn", 3600},
                         {"refreshExpiresIn", 2592000}}};
    }

private:
    static std::string GetName(const rc::ApiRequest& request) {
        if (request.method == "DELETE") return "unregister";
        return request.path.substr(request.path.rfind('/') + 1);
    }

    Task<rc::ApiResponse> Answer(rc::ApiRequest request) {
        requests.push_back(request);
        const std::string name = GetName(request);
        const Script script = answers.at(name);  // it may put another one in its place
        const Reply reply = script(request);
        co_await Turn();
        if (reply.after > std::chrono::milliseconds(0)) {
            co_await Delay(std::min<std::chrono::milliseconds>(reply.after, request.limit));
        }
        if (reply.after > request.limit) throw rc::ApiTimeout();
        if (!reply.failure.empty()) throw rc::ApiNetworkFailure(reply.failure);
        if (reply.status < 300 && name.ends_with("register")) isRegistered = name == "register";
        co_return rc::ApiResponse{.status = reply.status, .json = reply.json};
    }

    // No answer comes before the question is out.
    static ::Answer<bool> Turn() {
        return ::Answer<bool>([](const auto& onAnswer) { onAnswer(true); });
    }

    int lastToken_ = 0;
};
