#include "platform/ScreenLock.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QProcess>
#include <optional>

#include "tests/WaitUntil.h"
#include "tests/platform/OwnProcess.h"

namespace {

QByteArray ReadFirstLine(QProcess& process) {
    while (!process.canReadLine() && process.waitForReadyRead()) {
    }
    return process.readLine().trimmed();
}

std::optional<bool> Lock() {
    std::optional<bool> answer;
    LockScreen([&](bool isLocked) { answer = isLocked; });
    WaitUntil([&] { return answer.has_value(); });
    return answer;
}

void LockWithoutAndWithDesktop() {
    QProcess bus;
    bus.start("dbus-daemon", {"--session", "--nofork", "--print-address=1"});
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", ReadFirstLine(bus));
    QElapsedTimer time;
    time.start();
    EXPECT_EQ(Lock(), false) << "nobody is there to do it";
    EXPECT_LT(time.elapsed(), 3000);

    QProcess logind;
    logind.start("/usr/bin/python3", {SOURCE_FOLDER "/tests/end_to_end/logind_server.py"});
    EXPECT_EQ(ReadFirstLine(logind), "done");
    EXPECT_EQ(Lock(), true);
    logind.closeWriteChannel();
    logind.waitForFinished();
    bus.kill();
    bus.waitForFinished();
}

}  // namespace

TEST(ScreenLock, SaysWhetherTheDesktopHasLockedTheScreen) {
    RunInOwnProcess(LockWithoutAndWithDesktop);
}
