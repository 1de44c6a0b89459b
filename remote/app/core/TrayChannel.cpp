#include "remote/app/core/TrayChannel.h"

#include <utility>

#include "platform/WhileAlive.h"
#include "remote/app/core/FileLog.h"

namespace rc {

TrayChannel::TrayChannel(MethodChannel::End& channel) : channel_(channel) {}

TrayChannel::~TrayChannel() {
    channel_.SetHandler({});
}

void TrayChannel::Attach(std::function<void(const std::string& action)> onAction) {
    channel_.SetHandler([onAction = std::move(onAction)](const std::string& method,
                                                         const rcjson::Value& arguments, const auto& reply) {
        if (method == "action" && arguments.IsString()) onAction(arguments.AsString());
        reply(MethodAnswer::Success());
    });
}

void TrayChannel::Update(const std::optional<TrayState>& state) {
    if (!state) {
        if (std::exchange(isShown_, false)) Invoke("remove", {}, [](bool) {});
        sent_.reset();
        return;
    }
    if (std::exchange(isShown_, true) && sent_ == state) return;
    sent_ = state;
    const rcjson::Value autoStart = state->autoStart ? rcjson::Value(*state->autoStart) : rcjson::Value();
    const rcjson::Object arguments = {{"status", state->status},
                                      {"active", state->active},
                                      {"canDisconnect", state->canDisconnect},
                                      {"autoStart", autoStart}};
    Invoke("update", arguments, [this](bool isDone) {
        if (!isDone) sent_.reset();
    });
}

void TrayChannel::TellWindowHidden(std::function<void(bool mayHide)> onAnswer) {
    Invoke("windowHidden", {}, std::move(onAnswer));
}

void TrayChannel::Invoke(const char* method, rcjson::Value arguments,
                         std::function<void(bool isDone)> onAnswer) {
    const auto onReply = [method, onAnswer = std::move(onAnswer)](const MethodAnswer& answer) {
        if (answer.kind == MethodAnswer::Kind::Error) {
            Log(Logger::Tray, LogLevel::Warn, std::string(method) + " 실패: " + answer.message);
        }
        onAnswer(answer.IsValue());
    };
    channel_.Invoke(method, std::move(arguments), WhileAlive(anchor_.GetTarget(), onReply));
}

}  // namespace rc
