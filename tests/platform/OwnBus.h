// A message bus of a test's own, for services of the desktop that it plays itself.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>

#include <QProcess>

class OwnBus {
public:
    OwnBus() {
        daemon_.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGKILL); });
        daemon_.start("dbus-daemon", {"--session", "--nofork", "--print-address"});
        EXPECT_TRUE(daemon_.waitForReadyRead());
        address_ = daemon_.readLine().trimmed();
    }
    ~OwnBus() {
        daemon_.kill();
        daemon_.waitForFinished();
    }

    const QByteArray& GetAddress() const { return address_; }

private:
    QProcess daemon_;
    QByteArray address_;
};
