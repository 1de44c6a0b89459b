#include "platform/DesktopPortal.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusReply>
#include <utility>

#include "platform/Gnome.h"
#include "platform/UiThread.h"

namespace {

constexpr char kRequest[] = "org.freedesktop.portal.Request";

}  // namespace

bool UsesPortal() {
    return qEnvironmentVariableIsSet("WAYLAND_DISPLAY") && IsGnome();
}

bool IsPortalThere() {
    QDBusConnectionInterface* bus = QDBusConnection::sessionBus().interface();
    return bus && bus->isServiceRegistered(kPortalService).value();
}

void DesktopPortal::Ask(const char* interface, const char* method, QVariantList arguments,
                        QVariantMap options, Answer onAnswer) {
    static int count = 0;
    QDBusConnection bus = QDBusConnection::sessionBus();
    const QString name = "question" + QString::number(++count);
    request_ = QString("%1/request/%2/%3").arg(kPortalPath, bus.baseService().mid(1).replace('.', '_'), name);
    onAnswer_ = std::move(onAnswer);
    // From whoever sends it: Qt would wait to learn who the portal is.
    bus.connect({}, request_, kRequest, "Response", this, SLOT(OnResponse(uint, QVariantMap)));

    options["handle_token"] = name;
    QDBusMessage question = QDBusMessage::createMethodCall(kPortalService, kPortalPath, interface, method);
    question.setArguments(arguments << options);
    call_ = bus.asyncCall(question);
    auto* watcher = new QDBusPendingCallWatcher(*call_, this);
    connect(watcher, &QDBusPendingCallWatcher::finished, this, [this, watcher, request = request_] {
        watcher->deleteLater();
        if (watcher->isError() && request == request_) Finish({});
    });
}

void DesktopPortal::Cancel() {
    const std::optional<QDBusPendingCall> call = StopListening();
    if (!call) return;
    const auto close = [request = request_] {
        QDBusConnection::sessionBus().send(
            QDBusMessage::createMethodCall(kPortalService, request, kRequest, "Close"));
    };
    // At once where it can be: GNOME leaves a question on the screen whose session is closed before it.
    if (call->isFinished()) return close();
    // The portal takes calls in any order: it has to know the question before it can close it.
    auto* watcher = new QDBusPendingCallWatcher(*call, qApp);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher, close] {
        watcher->deleteLater();
        close();
    });
}

void DesktopPortal::OnResponse(uint code, const QVariantMap& results) {
    Finish(code == 0 ? std::optional(results) : std::nullopt);
}

std::optional<QDBusPendingCall> DesktopPortal::StopListening() {
    if (call_) {
        QDBusConnection::sessionBus().disconnect({}, request_, kRequest, "Response", this,
                                                 SLOT(OnResponse(uint, QVariantMap)));
    }
    return std::exchange(call_, std::nullopt);
}

// The one who asked may ask the next question then, or destroy this.
void DesktopPortal::Finish(std::optional<QVariantMap> results) {
    if (!StopListening()) return;
    const Answer onAnswer = std::exchange(onAnswer_, {});
    RunGuarded([&] { onAnswer(std::move(results)); });
}
