#include "remote/runner/SingleInstanceOwner.h"

#include <QStandardPaths>
#include <QThreadPool>

#include "remote/runner/viewer/LaunchUrl.h"

namespace rc {

namespace {

using namespace std::chrono_literals;

constexpr auto kHandOverPatience = 10s;
constexpr auto kActivationPatience = 500ms;

}  // namespace

bool IsOwnLaunchUrl(const std::string& url) {
    constexpr size_t kMaxSize = 4096;
    return url.size() <= kMaxSize && ParseLaunchUrl(url).kind == LaunchKind::Own;
}

std::string FindLaunchUrl(const QStringList& arguments) {
    for (const QString& argument : arguments) {
        if (IsLaunchUrl(argument.toStdString())) return argument.toStdString();
    }
    return "";
}

bool IsOwnDeviceStart(const std::string& launchUrl) {
    return launchUrl.empty() || ParseLaunchUrl(launchUrl).kind == LaunchKind::Own;
}

SingleInstanceOwner::SingleInstanceOwner(const QString& folder) : folder_(folder) {}

QString SingleInstanceOwner::GetSessionFolder() {
    return QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation) +
           "/org.morvane.talk.qz_remote/own_device" + qEnvironmentVariable("DISPLAY").replace('/', '_');
}

SingleInstance::Start SingleInstanceOwner::TryAcquire(const std::string& launchUrl) {
    role_.emplace(folder_);
    const auto start = role_->Claim(QString::fromStdString(launchUrl), kHandOverPatience);
    if (start != SingleInstance::Start::Only) role_.reset();
    return start;
}

void SingleInstanceOwner::SetReceiver(Requests requests) {
    if (!role_) return;
    role_->SetReceiver([requests = std::move(requests)](const QString& message) {
        const std::string url = message.toStdString();
        requests.activate();
        if (IsOwnLaunchUrl(url)) requests.launch(url);
    });
}

void SingleInstanceOwner::ActivateOwner(std::function<void(bool)> onAnswer) {
    if (role_) return onAnswer(false);
    QThreadPool::globalInstance()->start([=, receiver = anchor_.GetTarget(), folder = folder_] {
        const bool isActivated = SingleInstance(folder).HandOver("", kActivationPatience);
        PostToUi(receiver, [=] { onAnswer(isActivated); });
    });
}

void SingleInstanceOwner::StopListening() {
    if (role_) role_->StopListening();
}

void SingleInstanceOwner::Listen() {
    if (role_) role_->Listen();
}

}  // namespace rc
