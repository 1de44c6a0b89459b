#include "remote/runner/host/CoreChannelHost.h"

#include <algorithm>
#include <map>
#include <optional>

#include "remote/common/Origin.h"

namespace rc {

namespace {

constexpr size_t kMaxApproved = 80;

bool HasText(const rcjson::Value& arguments, std::string_view key) {
    const rcjson::Value* found = arguments.Find(key);
    return found && found->IsString();
}

std::optional<SourceId> ReadSource(const rcjson::Value& value) {
    const rcjson::Value* id = value.Find("id");
    if (!HasText(value, "kind") || !id || !id->IsInteger()) return {};
    return SourceId{value.GetString("kind"), id->AsInt()};
}

}  // namespace

CoreChannelHost::CoreChannelHost(RemoteHostCore& core, MethodChannel::End& channel)
    : core_(core), channel_(channel) {
    core_.SetStateCallback([this](const StateReport& report) { OnState(report); });
    core_.SetFileEventCallback(
        [this](const rcjson::Object& event) { channel_.Invoke("onFileEvent", event); });
    channel_.SetHandler(
        [this](const std::string& method, const rcjson::Value& arguments, const MethodChannel::Reply& reply) {
            reply(HandleMethodCall(method, arguments));
        });
}

CoreChannelHost::~CoreChannelHost() {
    channel_.SetHandler({});
    core_.SetStateCallback({});
    core_.SetFileEventCallback({});
    core_.Stop();
}

MethodAnswer CoreChannelHost::HandleMethodCall(const std::string& method, const rcjson::Value& arguments) {
    static const std::map<std::string, Method> methods = {
        {"start", &CoreChannelHost::Start},
        {"startGuest", &CoreChannelHost::StartGuest},
        {"startGuestIssue", &CoreChannelHost::StartGuestIssue},
        {"startOwnDevice", &CoreChannelHost::StartOwnDevice},
        {"selectShareSource", &CoreChannelHost::SelectShareSource},
        {"respondFileAsk", &CoreChannelHost::RespondFileAsk}};
    static const std::map<std::string, void (RemoteHostCore::*)()> plainMethods = {
        {"approveGuest", &RemoteHostCore::ApproveGuest},
        {"declineGuest", &RemoteHostCore::DeclineGuest},
        {"stop", &RemoteHostCore::Stop},
        {"cancelFileTransfer", &RemoteHostCore::CancelFileTransfer},
        {"keepCardOffSharedWindow", &RemoteHostCore::KeepCardOffSharedWindow}};
    if (const auto found = methods.find(method); found != methods.end())
        return (this->*found->second)(arguments);
    if (const auto found = plainMethods.find(method); found != plainMethods.end()) {
        (core_.*found->second)();
        return MethodAnswer::Success();
    }
    if (method == "listShareSources") return MethodAnswer::Success(core_.ListShareSources());
    if (method == "openGuestUpdate") return MethodAnswer::Success(core_.StartUpdateDownload());
    // No such questions on this desktop.
    if (method == "openPrivacySettings") return MethodAnswer::Success();
    if (method == "hostPermissionStatus") {
        return MethodAnswer::Success(rcjson::Object{{"screenRecording", true}, {"accessibility", true}});
    }
    return MethodAnswer::NotImplemented();
}

MethodAnswer CoreChannelHost::Start(const rcjson::Value& arguments) {
    if (!HasText(arguments, "beBaseUrl")) return BadArguments("start: beBaseUrl 필요");
    core_.Start(arguments.GetString("beBaseUrl"), arguments.GetBool("holdForSource"));
    return MethodAnswer::Success();
}

MethodAnswer CoreChannelHost::StartGuest(const rcjson::Value& arguments) {
    const std::string code = arguments.GetString("code");
    if (!HasText(arguments, "beBaseUrl") || code.empty())
        return BadArguments("startGuest: beBaseUrl/code 필요");
    core_.StartGuest(arguments.GetString("beBaseUrl"), code, arguments.GetBool("isTyped"));
    return MethodAnswer::Success();
}

MethodAnswer CoreChannelHost::StartGuestIssue(const rcjson::Value& arguments) {
    if (!HasText(arguments, "beBaseUrl")) return BadArguments("startGuestIssue: beBaseUrl 필요");
    core_.StartGuestIssue(arguments.GetString("beBaseUrl"));
    return MethodAnswer::Success();
}

MethodAnswer CoreChannelHost::StartOwnDevice(const rcjson::Value& arguments) {
    if (!core_.IsFree()) return MethodAnswer::Error("BUSY", "원격 세션이 이미 실행 중입니다");
    const rcjson::Value* label = arguments.Find("viewerLabel");
    const rcjson::Value* selfSigned = arguments.Find("allowSelfSigned");
    const std::string url = arguments.GetString("beBaseUrl"), nonce = arguments.GetString("hostNonce");
    const bool isLabel = !label || label->IsString() || label->GetKind() == rcjson::Kind::Null;
    const bool isFlag = selfSigned && selfSigned->IsBool();
    if (url.empty() || nonce.empty() || !isFlag || !isLabel) {
        return BadArguments("startOwnDevice: beBaseUrl/hostNonce/allowSelfSigned 필요");
    }
    const std::string server = NormalizeBackendBaseUrl(url);
    if (server.empty()) {
        return MethodAnswer::Error("INVALID_SERVER", "startOwnDevice: HTTPS 서버 주소가 필요합니다");
    }
    core_.StartOwnDevice(server, nonce);
    return MethodAnswer::Success();
}

MethodAnswer CoreChannelHost::SelectShareSource(const rcjson::Value& arguments) {
    const std::optional<SourceId> selected = ReadSource(arguments);
    if (!selected) return BadArguments("selectShareSource: kind/id 필요");
    std::vector<SourceId> approved = {*selected};
    if (const rcjson::Value* list = arguments.Find("approved")) {
        approved.clear();
        const rcjson::Array& entries = list->AsArray();
        if (entries.empty() || entries.size() > kMaxApproved) return BadArguments("approved 목록 필요");
        for (const rcjson::Value& entry : entries) {
            const std::optional<SourceId> source = ReadSource(entry);
            if (!source) return BadArguments("approved kind/id 필요");
            approved.push_back(*source);
        }
    }
    if (selected->kind == "window" && !core_.CanShareWindows()) {
        return MethodAnswer::Error("WINDOW_UNSUPPORTED", kWindowNeedsWebRtc);
    }
    if (core_.SelectShareSource(*selected, approved)) return MethodAnswer::Success();
    return MethodAnswer::Error("SOURCE_GONE", "선택한 공유 대상이 사라졌거나 사용할 수 없습니다");
}

MethodAnswer CoreChannelHost::RespondFileAsk(const rcjson::Value& arguments) {
    const rcjson::Value* askId = arguments.Find("askId");
    const rcjson::Value* accept = arguments.Find("accept");
    if (!askId || !askId->IsInteger() || !accept || !accept->IsBool()) {
        return BadArguments("respondFileAsk: askId/accept 필요");
    }
    core_.RespondFileAsk(askId->AsInt(), accept->AsBool());
    return MethodAnswer::Success();
}

void CoreChannelHost::OnState(const StateReport& report) {
    rcjson::Object arguments{{"state", report.state}, {"ownDevice", report.ownDevice}};
    if (report.detail) arguments["detail"] = *report.detail;
    if (report.viewOnly) arguments["viewOnly"] = true;
    if (!report.peer.empty()) arguments["peer"] = report.peer;
    if (!report.connectCode.empty()) arguments["connectCode"] = report.connectCode;
    if (report.update) {
        arguments["updateAvailable"] = true;
        arguments["updateDownload"] = !report.update->address.empty();
        if (report.update->isLaunched) arguments["updateLaunched"] = true;
    }
    channel_.Invoke("onState", std::move(arguments));
}

}  // namespace rc
