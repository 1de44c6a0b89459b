// The questions to logind, which knows the user's session. When it isn't there, no answer comes. They end
// with their receiver. UI thread. Only for this folder.
#pragma once

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QVariant>
#include <functional>

inline constexpr char kLogind[] = "org.freedesktop.login1";
inline constexpr char kLogindPath[] = "/org/freedesktop/login1";
inline constexpr char kLogindManager[] = "org.freedesktop.login1.Manager";
inline constexpr char kLogindSession[] = "org.freedesktop.login1.Session";

template <typename Reply>
void CallLogind(const QDBusMessage& message, QObject* receiver, std::function<void(const Reply&)> onReply) {
    auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::systemBus().asyncCall(message), receiver);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, receiver, [=] {
        const QDBusPendingReply<Reply> reply = *watcher;
        if (reply.isValid()) onReply(reply.value());
        watcher->deleteLater();
    });
}

void ReadLogindProperty(const QString& path, const char* interface, const char* name, QObject* receiver,
                        std::function<void(const QVariant& value)> onValue);

// The answer is a file. While it is open, the machine doesn't do what is named: "idle:sleep". In the mode
// "delay" it waits for some seconds at most, in "block" as long as it must.
QDBusMessage MakeLogindInhibit(const char* what, const QString& reason, const char* mode);

// Where the bus has the session that the user sees: the desktop may have started the program outside of it.
void FindLogindSession(QObject* receiver, std::function<void(const QString& path)> onFound);
