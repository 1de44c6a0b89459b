#include "remote/app/core/RemoteCore.h"

#include <utility>

#include "platform/WhileAlive.h"
#include "remote/app/core/ChannelCalls.h"
#include "remote/app/core/Names.h"
#include "remote/common/Text.h"

namespace rc {

namespace {

constexpr std::string_view kStates[] = {"idle",      "starting", "waiting", "awaitingApproval",
                                        "connected", "ended",    "error"};
constexpr std::string_view kPanes[] = {"screenRecording", "accessibility"};

bool IsTextOrMissing(const rcjson::Value& report, std::string_view key) {
    const rcjson::Value* value = report.Find(key);
    return !value || value->IsString();
}

CoreStatus ReadUpdate(const rcjson::Value& report) {
    return {.state = CoreState::Error,
            .detail = ReadText(report, "detail"),
            .ownDevice = report.GetBool("ownDevice"),
            .updateAvailable = true,
            .updateDownload = report.GetBool("updateDownload"),
            .updateLaunched = report.GetBool("updateLaunched")};
}

std::string DescribeServer(const std::string& beBaseUrl) {
    return " → native (beBaseUrl=" + beBaseUrl;
}

}  // namespace

RemoteCore::RemoteCore(MethodChannel::End& channel) : fileBus(channel, Logger::Core), channel_(channel) {
    channel_.SetHandler([this](const std::string& method, const rcjson::Value& arguments, const auto& reply) {
        reply(Handle(method, arguments));
    });
}

RemoteCore::~RemoteCore() {
    channel_.SetHandler({});
}

// ---- What the runner tells

MethodAnswer RemoteCore::Handle(const std::string& method, const rcjson::Value& arguments) {
    const bool isMap = arguments.IsObject() || arguments.GetKind() == rcjson::Kind::Null;
    if (!isMap || !IsTextOrMissing(arguments, "state") || !IsTextOrMissing(arguments, "detail")) {
        return MethodAnswer::Error("BAD_ARGS", method);
    }
    if (method == "onState") {
        OnState(arguments);
    } else if (method == "onFileEvent") {
        if (!isBeginning_) fileBus.Handle(arguments);
    } else {
        Log(Logger::Core, LogLevel::Warn, "알 수 없는 호출: " + method);
    }
    return MethodAnswer::Success();
}

void RemoteCore::OnState(const rcjson::Value& report) {
    const std::string name = report.GetString("state", "error");
    const QString detail = ReadText(report, "detail");
    Log(Logger::Core, LogLevel::Info,
        "onState ← " + name + (detail.isEmpty() ? "" : " (" + detail.toStdString() + ")"));

    if (name == "starting" || name == "error") isBeginning_ = false;
    if (isBeginning_) return;

    if (name == "notice") return OnNotice(report);
    const CoreState state = FindByName<CoreState>(kStates, name).value_or(CoreState::Error);
    if (state == CoreState::Error && report.GetBool("updateAvailable")) return status.Set(ReadUpdate(report));
    if (state == CoreState::Starting) fileBus.Reset();
    if (state == CoreState::Ended || state == CoreState::Error) fileBus.ForgetAsks();
    status.Set({.state = state,
                .detail = detail,
                .viewOnly = report.GetBool("viewOnly"),
                .ownDevice = report.GetBool("ownDevice"),
                .peer = MakeReadable(report.GetString("peer")),
                .connectCode = ReadText(report, "connectCode")});
    if (report.GetBool("callShare")) callShare.Set(true);
}

// It is about the session that runs, or about an update that was offered.
void RemoteCore::OnNotice(const rcjson::Value& report) {
    const CoreStatus& known = status.Get();
    if (known.updateAvailable && report.GetBool("updateAvailable")) return status.Set(ReadUpdate(report));
    status.Set({.state = known.state,
                .detail = ReadText(report, "detail"),
                .viewOnly = known.viewOnly,
                .ownDevice = known.ownDevice,
                .peer = known.peer,
                .connectCode = known.connectCode});
}

// ---- Beginning and ending

void RemoteCore::Start(const RemoteServer& server, HoldForSource hold) {
    const bool holdForSource = hold == HoldForSource::Yes;
    Log(Logger::Core, LogLevel::Info,
        "start" + DescribeServer(server.beBaseUrl) + ", holdForSource=" + (holdForSource ? "true" : "false") +
            (server.allowSelfSigned ? ", allowSelfSigned)" : ")"));
    callShare.Set(false);
    InvokeStart("start", {{"beBaseUrl", server.beBaseUrl},
                          {"holdForSource", holdForSource},
                          {"allowSelfSigned", server.allowSelfSigned}});
}

void RemoteCore::StartGuest(const std::string& beBaseUrl, const std::string& code, CodeFrom from) {
    Log(Logger::Core, LogLevel::Info, "startGuest" + DescribeServer(beBaseUrl) + ")");
    InvokeStart("startGuest",
                {{"beBaseUrl", beBaseUrl}, {"code", code}, {"isTyped", from == CodeFrom::User}});
}

void RemoteCore::StartGuestIssue(const std::string& beBaseUrl) {
    Log(Logger::Core, LogLevel::Info, "startGuestIssue" + DescribeServer(beBaseUrl) + ")");
    InvokeStart("startGuestIssue", {{"beBaseUrl", beBaseUrl}});
}

void RemoteCore::InvokeStart(const char* method, rcjson::Object arguments) {
    isBeginning_ = true;
    const auto onAnswer = [this, method](const MethodAnswer& answer) {
        if (answer.IsValue()) return;
        Log(Logger::Core, LogLevel::Error, std::string(method) + " 실패", answer.message);
        isBeginning_ = false;
        status.Set({.state = CoreState::Error, .detail = QString::fromStdString(answer.message)});
    };
    channel_.Invoke(method, std::move(arguments), WhileAlive(anchor_.GetTarget(), onAnswer));
}

void RemoteCore::StartOwnDevice(const RemoteServer& server, const std::string& hostNonce,
                                const QString& viewerLabel,
                                std::function<void(const std::string& error)> onAnswer) {
    Log(Logger::Core, LogLevel::Info,
        "startOwnDevice" + DescribeServer(server.beBaseUrl) +
            (server.allowSelfSigned ? ", allowSelfSigned)" : ")"));
    callShare.Set(false);
    rcjson::Object arguments = {{"beBaseUrl", server.beBaseUrl},
                                {"hostNonce", hostNonce},
                                {"allowSelfSigned", server.allowSelfSigned}};
    if (!viewerLabel.isEmpty()) arguments["viewerLabel"] = viewerLabel.toStdString();
    channel_.Invoke("startOwnDevice", std::move(arguments), [onAnswer](const MethodAnswer& answer) {
        if (answer.IsValue()) return onAnswer("");
        const std::string error = answer.code.empty() ? "CHANNEL" : answer.code;
        Log(Logger::Core, LogLevel::Warn, "startOwnDevice 거부: " + error);
        onAnswer(error);
    });
}

void RemoteCore::Stop() {
    Log(Logger::Core, LogLevel::Info, "stop → native");
    isBeginning_ = false;
    Tell(channel_, Logger::Core, "stop");
}

// ---- What the user decides

void RemoteCore::ApproveGuest() {
    Log(Logger::Core, LogLevel::Info, "approveGuest → native");
    Tell(channel_, Logger::Core, "approveGuest");
}

void RemoteCore::DeclineGuest() {
    Log(Logger::Core, LogLevel::Info, "declineGuest → native");
    Tell(channel_, Logger::Core, "declineGuest");
}

void RemoteCore::HostPermissionStatus(std::function<void(HostPermissions)> onAnswer) {
    channel_.Invoke("hostPermissionStatus", {}, [onAnswer](const MethodAnswer& answer) {
        if (answer.kind == MethodAnswer::Kind::Error) {
            Log(Logger::Core, LogLevel::Warn, "hostPermissionStatus 실패: " + answer.code);
            return onAnswer({});
        }
        onAnswer({.accessibility = answer.value.GetBool("accessibility", true),
                  .screenRecording = answer.value.GetBool("screenRecording", true)});
    });
}

void RemoteCore::OpenPrivacySettings(PrivacyPane pane) {
    Tell(channel_, Logger::Core, "openPrivacySettings",
         rcjson::Object{{"pane", std::string(GetName(kPanes, pane))}});
}

void RemoteCore::OpenGuestUpdate(std::function<void(bool isUnderWay)> onAnswer) {
    channel_.Invoke("openGuestUpdate", {}, [onAnswer](const MethodAnswer& answer) {
        if (!answer.IsValue()) Log(Logger::Core, LogLevel::Error, "openGuestUpdate 실패", answer.message);
        onAnswer(answer.IsValue() && answer.value.AsBool());
    });
}

}  // namespace rc
