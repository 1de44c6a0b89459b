#include "platform/ScreenLock.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QProcess>
#include <optional>

#include "tests/WaitUntil.h"
#include "tests/platform/FakeLocker.h"
#include "tests/platform/OwnProcess.h"

namespace {

std::optional<bool> Lock() {
    std::optional<bool> answer;
    LockScreen([&](bool isLocked) { answer = isLocked; });
    WaitUntil([&] { return answer.has_value(); });
    return answer;
}

void LockWithoutAndWithDesktop() {
    const OwnBus bus;
    for (const char* name : {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"})
        qputenv(name, bus.GetAddress());
    QElapsedTimer time;
    time.start();
    EXPECT_EQ(Lock(), false) << "nobody is there to do it";
    EXPECT_LT(time.elapsed(), 3000);

    QProcess logind;
    logind.start("/usr/bin/python3", {SOURCE_FOLDER "/tests/driving/logind_server.py"});
    EXPECT_TRUE(logind.waitForReadyRead());
    EXPECT_EQ(Lock(), true);
    logind.closeWriteChannel();
    logind.waitForFinished();
}

void LockWhereOnlyTheScreenSaverKnows() {
    const FakeLocker desktop;
    EXPECT_EQ(Lock(), true);
    EXPECT_EQ(Lock(), true) << "it is locked already";
}

}  // namespace

TEST(ScreenLock, SaysWhetherTheDesktopHasLockedTheScreen) {
    RunInOwnProcess(LockWithoutAndWithDesktop);
    RunInOwnProcess(LockWhereOnlyTheScreenSaverKnows);
}
