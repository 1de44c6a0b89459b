#include "remote/runner/OwnDeviceChannel.h"

#include <QSysInfo>
#include <QUrl>
#include <algorithm>

#include "platform/DetachedProgram.h"
#include "platform/Folders.h"
#include "platform/RemoteProgram.h"
#include "remote/common/Log.h"
#include "remote/common/Text.h"
#include "remote/runner/NewerVersion.h"

namespace rc {

namespace {

constexpr size_t kMaxSecret = 0x100000;
constexpr int kLastWritesMs = 300;

bool IsValidSecureKey(const std::string& key) {
    constexpr size_t kMaxSize = 64;
    constexpr std::string_view kAllowed = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-";
    return !key.empty() && key.size() <= kMaxSize && key.find_first_not_of(kAllowed) == std::string::npos;
}

MethodAnswer SecureRead(Keyring& keyring, const QString& name, const char* refusal) {
    KeyringItem item;
    switch (keyring.Read(name, item)) {
        case Keyring::Answer::Found:
            return MethodAnswer::Success(std::move(item.secret));
        case Keyring::Answer::None:
            return MethodAnswer::Success();
        case Keyring::Answer::NoAnswer:
            break;
    }
    return MethodAnswer::Error(refusal, "keyring read failed");
}

// Only the web, and nothing that a command line could take for something else.
bool OpenBrowser(const std::string& url) {
    constexpr size_t kMaxSize = 32768;
    const bool isPlain = std::ranges::all_of(
        url, [](unsigned char character) { return character > ' ' && character != 0x7F; });
    const QUrl address(QString::fromStdString(url), QUrl::StrictMode);
    const bool isWeb = address.scheme() == "http" || address.scheme() == "https";
    return isPlain && url.size() <= kMaxSize && isWeb && !address.host().isEmpty() && OpenAddress(address);
}

MethodAnswer GetDeviceName() {
    const std::string name = QSysInfo::machineHostName().toStdString();
    if (name.empty()) return MethodAnswer::Error("PLATFORM_ERROR", "Computer name unavailable");
    return MethodAnswer::Success(name);
}

MethodAnswer GetAutoStartStatus() {
    return MethodAnswer::Success(rcjson::Object{{"supported", true},
                                                {"enabled", IsRemoteProgramAutostarted(GetProgramPath())},
                                                {"requiresApproval", false}});
}

}  // namespace

OwnDeviceChannel::OwnDeviceChannel(MethodChannel::End& channel, Keyrings keyrings, SingleInstanceOwner& owner,
                                   std::function<bool()> startNewerVersion)
    : channel_(channel),
      owner_(owner),
      startNewerVersion_(std::move(startNewerVersion)),
      asking_(keyrings.asking),
      refusing_(keyrings.refusing) {
    autostart_.setMaxThreadCount(1);
    channel_.SetHandler(std::bind_front(&OwnDeviceChannel::HandleMethodCall, this));
}

OwnDeviceChannel::~OwnDeviceChannel() {
    channel_.SetHandler({});
    for (Secrets* secrets : {&asking_, &refusing_}) {
        if (!secrets->worker.waitForDone(kLastWritesMs)) secrets->keyring.GiveUp();
    }
}

void OwnDeviceChannel::HandleMethodCall(const std::string& method, const rcjson::Value& arguments,
                                        const Reply& reply) {
    if (method.starts_with("secure")) return AnswerSecret(method, arguments, reply);
    if (method == "openBrowser") {
        const rcjson::Value* url = arguments.Find("url");
        if (!url || !url->IsString()) return reply(BadArguments("openBrowser: url required"));
        return reply(MethodAnswer::Success(OpenBrowser(url->AsString())));
    }
    if (method == "activateOtherInstance") {
        return owner_.ActivateOwner([reply](bool isActivated) { reply(MethodAnswer::Success(isActivated)); });
    }
    if (method == "hasNewerVersion") {
        return AnswerFrom(*QThreadPool::globalInstance(), reply,
                          [] { return MethodAnswer::Success(HasNewerVersion()); });
    }
    if (method == "startNewerVersion") return reply(MethodAnswer::Success(startNewerVersion_()));
    if (method == "appVersion") return reply(MethodAnswer::Success(AppVersionString()));
    if (method == "deviceName") return reply(GetDeviceName());
    if (method == "autoStartStatus") return AnswerFrom(autostart_, reply, GetAutoStartStatus);
    if (method == "setAutoStart") return SetAutoStart(arguments, reply);
    reply(MethodAnswer::NotImplemented());
}

void OwnDeviceChannel::AnswerSecret(const std::string& method, const rcjson::Value& arguments,
                                    const Reply& reply) {
    const bool isWrite = method == "secureWrite";
    if (!isWrite && method != "secureRead" && method != "secureDelete") {
        return reply(MethodAnswer::NotImplemented());
    }
    const std::string key = arguments.GetString("key");
    if (!IsValidSecureKey(key)) return reply(BadArguments("secure storage: invalid key"));
    const QString name = MakeRemoteSecretName(key);
    const bool mayAsk = arguments.GetBool("ask");
    auto& [keyring, worker] = mayAsk ? asking_ : refusing_;

    if (isWrite) {
        const rcjson::Value* value = arguments.Find("value");
        if (!value || !value->IsString()) return reply(BadArguments("secureWrite: value required"));
        return AnswerFrom(worker, reply, [&keyring = keyring, name, secret = value->AsString()] {
            return MethodAnswer::Success(secret.size() <= kMaxSecret && keyring.Write(name, secret));
        });
    }
    if (method == "secureDelete") {
        return AnswerFrom(worker, reply,
                          [&keyring = keyring, name] { return MethodAnswer::Success(keyring.Delete(name)); });
    }
    AnswerFrom(worker, reply, [&keyring = keyring, name, refusal = mayAsk ? "SECURE_STORAGE" : "LOCKED"] {
        return SecureRead(keyring, name, refusal);
    });
}

void OwnDeviceChannel::SetAutoStart(const rcjson::Value& arguments, const Reply& reply) {
    const rcjson::Value* enabled = arguments.Find("enabled");
    if (!enabled || !enabled->IsBool()) {
        return reply(BadArguments("setAutoStart: enabled required"));
    }
    AnswerFrom(autostart_, reply, [isEnabled = enabled->AsBool()] {
        const int error = SetRemoteProgramAutostart(GetProgramPath(), isEnabled);
        if (error != 0) Log(LogLevel::Warn, "own-device startup entry error=%d", error);
        return GetAutoStartStatus();  // what is really there now
    });
}

void OwnDeviceChannel::AnswerFrom(QThreadPool& worker, const Reply& reply,
                                  std::function<MethodAnswer()> work) {
    worker.start([reply, work = std::move(work), receiver = anchor_.GetTarget()] {
        PostToUi(receiver, [reply, answer = work()] { reply(answer); });
    });
}

}  // namespace rc
