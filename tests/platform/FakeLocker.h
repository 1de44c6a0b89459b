// A desktop whose screen saver locks the screen when logind wants it to, and tells logind nothing of it. It
// has both buses: for a process of its own (OwnProcess.h).
#pragma once

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusVariant>
#include <QDBusVirtualObject>

#include "tests/platform/OwnBus.h"

class FakeLocker : public QDBusVirtualObject {
public:
    FakeLocker() {
        for (const char* bus : {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"})
            qputenv(bus, bus_.GetAddress());
        for (const char* service : {"org.freedesktop.login1", "org.mate.ScreenSaver"})
            EXPECT_TRUE(desktop_.registerService(service));
        EXPECT_TRUE(desktop_.registerVirtualObject("/", this, QDBusConnection::SubPath));
    }

    void SetLocked(bool isLocked) {
        isLocked_ = isLocked;
        Tell("/org/mate/ScreenSaver", "org.mate.ScreenSaver", "ActiveChanged", isLocked);
    }
    void Crash() {
        QDBusConnection::disconnectFromBus("desktop");
        desktop_ = QDBusConnection("");
    }
    void Wake() {
        Tell("/org/freedesktop/login1", "org.freedesktop.login1.Manager", "PrepareForSleep", false);
    }

    // How often logind was asked whether the screen is locked.
    int GetQuestions() const { return questions_; }

    QString introspect(const QString&) const override { return {}; }

    bool handleMessage(const QDBusMessage& message, const QDBusConnection&) override {
        const QString asked = message.member();
        if (asked == "Get") {
            const QString property = message.arguments().value(1).toString();
            questions_ += property == "LockedHint";
            const QVariant value = property == "Display" ? DescribeSession() : QVariant(false);
            return desktop_.send(message.createReply(QVariant::fromValue(QDBusVariant(value))));
        }
        if (asked == "Lock") SetLocked(true);
        return desktop_.send(asked == "GetActive" ? message.createReply(isLocked_) : message.createReply());
    }

private:
    static QVariant DescribeSession() {
        QDBusArgument session;
        session.beginStructure();
        session << QString("1") << QDBusObjectPath("/session");
        session.endStructure();
        return QVariant::fromValue(session);
    }

    void Tell(const char* path, const char* interface, const char* event, bool value) {
        QDBusMessage signal = QDBusMessage::createSignal(path, interface, event);
        desktop_.send(signal << value);
    }

    const OwnBus bus_;
    QDBusConnection desktop_ = QDBusConnection::connectToBus(bus_.GetAddress(), "desktop");
    bool isLocked_ = false;
    int questions_ = 0;
};
