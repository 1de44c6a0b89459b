// Keeps this PC from locking its screen and from going to sleep by itself, for as long as it lives. What this
// desktop doesn't offer for it is left out. UI thread.
#pragma once

#include <QDBusPendingCall>
#include <QString>

class KeepAwake {
public:
    // The reason is for the user, whose desktop may show it.
    explicit KeepAwake(const QString& reason);
    ~KeepAwake();
    KeepAwake(const KeepAwake&) = delete;
    KeepAwake& operator=(const KeepAwake&) = delete;

private:
    QDBusPendingCall screenSaver_;  // brings the number by which the desktop may go on
    QDBusPendingCall logind_;       // brings a file: the machine stays awake while it is open
};
