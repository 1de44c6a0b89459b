#include "platform/Logind.h"

#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusObjectPath>
#include <QDBusVariant>
#include <utility>

void ReadLogindProperty(const QString& path, const char* interface, const char* name, QObject* receiver,
                        std::function<void(const QVariant& value)> onValue) {
    QDBusMessage get =
        QDBusMessage::createMethodCall(kLogind, path, "org.freedesktop.DBus.Properties", "Get");
    get << interface << name;
    CallLogind<QDBusVariant>(get, receiver, [onValue = std::move(onValue)](const QDBusVariant& value) {
        onValue(value.variant());
    });
}

QDBusMessage MakeLogindInhibit(const char* what, const QString& reason, const char* mode) {
    QDBusMessage inhibit = QDBusMessage::createMethodCall(kLogind, kLogindPath, kLogindManager, "Inhibit");
    inhibit << what << QCoreApplication::applicationName() << reason << mode;
    return inhibit;
}

void FindLogindSession(QObject* receiver, std::function<void(const QString& path)> onFound) {
    ReadLogindProperty("/org/freedesktop/login1/user/self", "org.freedesktop.login1.User", "Display",
                       receiver, [onFound = std::move(onFound)](const QVariant& display) {
                           QString id;
                           QDBusObjectPath session;
                           const auto value = display.value<QDBusArgument>();
                           value.beginStructure();
                           value >> id >> session;
                           value.endStructure();
                           onFound(session.path());
                       });
}
