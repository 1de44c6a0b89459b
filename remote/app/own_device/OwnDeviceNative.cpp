#include "remote/app/own_device/OwnDeviceNative.h"

#include <QSysInfo>

#include "platform/RemoteProgram.h"
#include "remote/app/core/FileLog.h"
#include "remote/common/MethodCall.h"

namespace rc {

namespace {

std::string NameCall(const std::string& method) {
    return method + "(" + kRemoteLoginKey + ")";
}

rcjson::Object MakeSecretArguments(MayAsk mayAsk) {
    return {{"key", kRemoteLoginKey}, {"ask", mayAsk == MayAsk::Yes}};
}

AutoStartStatus ReadStatus(const MethodAnswer& answer) {
    return {.supported = answer.value.GetBool("supported"),
            .enabled = answer.value.GetBool("enabled"),
            .requiresApproval = answer.value.GetBool("requiresApproval")};
}

std::string GetHostName() {
    const std::string name = QSysInfo::machineHostName().toStdString();
    const size_t dot = name.find('.', 1);
    return name.substr(0, dot);
}

}  // namespace

Task<MethodAnswer> OwnDeviceNative::Ask(std::string method, rcjson::Object arguments, std::string name) {
    MethodAnswer answer = co_await Call(channel_, method, arguments);
    if (answer.kind != MethodAnswer::Kind::Error) co_return answer;
    // A keyring may stay locked for days, and is looked at again and again.
    if (answer.code != "LOCKED") Log(Logger::OwnDevice, LogLevel::Warn, name + " 실패: " + answer.code);
    answer.value = {};
    co_return answer;
}

Task<StoredSecret> OwnDeviceNative::SecureRead(MayAsk mayAsk) {
    const MethodAnswer answer =
        co_await Ask("secureRead", MakeSecretArguments(mayAsk), NameCall("secureRead"));
    co_return StoredSecret{.isRefused = answer.kind == MethodAnswer::Kind::Error,
                           .text = answer.value.AsString()};
}

Task<bool> OwnDeviceNative::SecureWrite(std::string secret, MayAsk mayAsk) {
    rcjson::Object arguments = MakeSecretArguments(mayAsk);
    arguments["value"] = secret;
    const MethodAnswer answer = co_await Ask("secureWrite", arguments, NameCall("secureWrite"));
    co_return answer.value.AsBool();
}

Task<bool> OwnDeviceNative::SecureDelete(MayAsk mayAsk) {
    const MethodAnswer answer =
        co_await Ask("secureDelete", MakeSecretArguments(mayAsk), NameCall("secureDelete"));
    co_return answer.value.AsBool();
}

Task<std::string> OwnDeviceNative::DeviceName() {
    const rcjson::Object none;
    const MethodAnswer answer = co_await Ask("deviceName", none, "deviceName");
    const QString name = QString::fromStdString(answer.value.AsString()).trimmed();
    co_return name.isEmpty() ? GetHostName() : name.toStdString();
}

Task<AutoStartStatus> OwnDeviceNative::GetAutoStartStatus() {
    const rcjson::Object none;
    const MethodAnswer answer = co_await Ask("autoStartStatus", none, "autoStartStatus");
    co_return ReadStatus(answer);
}

Task<AutoStartStatus> OwnDeviceNative::SetAutoStart(bool isEnabled) {
    const rcjson::Object arguments = {{"enabled", isEnabled}};
    const std::string name = isEnabled ? "setAutoStart(true)" : "setAutoStart(false)";
    const MethodAnswer answer = co_await Ask("setAutoStart", arguments, name);
    if (answer.kind != MethodAnswer::Kind::Error) co_return ReadStatus(answer);
    co_return co_await GetAutoStartStatus();
}

Task<bool> OwnDeviceNative::OpenBrowser(std::string url) {
    const rcjson::Object arguments = {{"url", url}};
    const MethodAnswer answer = co_await Ask("openBrowser", arguments, "openBrowser");
    co_return answer.value.AsBool();
}

Task<bool> OwnDeviceNative::ActivateOtherInstance(int64_t pid) {
    const rcjson::Object arguments = {{"pid", pid}};
    const MethodAnswer answer = co_await Ask("activateOtherInstance", arguments, "activateOtherInstance");
    co_return answer.value.AsBool();
}

Task<bool> OwnDeviceNative::HasNewerVersion() {
    const rcjson::Object none;
    const MethodAnswer answer = co_await Ask("hasNewerVersion", none, "hasNewerVersion");
    co_return answer.value.AsBool();
}

Task<bool> OwnDeviceNative::StartNewerVersion() {
    const rcjson::Object none;
    const MethodAnswer answer = co_await Ask("startNewerVersion", none, "startNewerVersion");
    co_return answer.value.AsBool();
}

}  // namespace rc
