#include "platform/KeepAwake.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusUnixFileDescriptor>
#include <QDBusVirtualObject>
#include <array>
#include <optional>

#include "tests/WaitUntil.h"
#include "tests/platform/OwnBus.h"
#include "tests/platform/OwnProcess.h"

using namespace std::chrono_literals;

namespace {

// The desktop's screen saver and logind, which both know who holds them.
class Machine : public QDBusVirtualObject {
public:
    Machine() {
        qputenv("DBUS_SESSION_BUS_ADDRESS", bus_.GetAddress());
        qputenv("DBUS_SYSTEM_BUS_ADDRESS", bus_.GetAddress());
        QDBusConnection connection = QDBusConnection::connectToBus(bus_.GetAddress(), "machine");
        connection.registerVirtualObject("/org/freedesktop", this, QDBusConnection::SubPath);
        connection.registerService("org.freedesktop.ScreenSaver");
        connection.registerService("org.freedesktop.login1");
    }
    ~Machine() override { QDBusConnection::disconnectFromBus("machine"); }

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& question, const QDBusConnection& bus) override {
        const QVariantList arguments = question.arguments();
        if (question.interface() == "org.freedesktop.ScreenSaver") {
            screenSaver += question.member() + ' ' + arguments.last().toString();
            return bus.send(question.createReply(7u));
        }
        EXPECT_EQ(arguments.value(0), "idle:sleep");
        EXPECT_EQ(arguments.value(3), "block");
        std::array<int, 2> ends = {};
        EXPECT_EQ(pipe(ends.data()), 0);
        sleepHold = ends[0];
        QDBusUnixFileDescriptor theirs;
        theirs.giveFileDescriptor(ends[1]);
        return bus.send(question.createReply(QVariant::fromValue(theirs)));
    }

    bool IsSleepHeld() const {
        pollfd hold = {.fd = sleepHold, .events = POLLIN, .revents = 0};
        return sleepHold >= 0 && poll(&hold, 1, 0) == 0;
    }

    QStringList screenSaver;  // what it has heard
    int sleepHold = -1;

private:
    const OwnBus bus_;
};

void HoldAndRelease() {
    Machine machine;
    std::optional<KeepAwake> awake("화면 공유 중");
    const QStringList held = {"Inhibit 화면 공유 중"};
    const QStringList released = {"Inhibit 화면 공유 중", "UnInhibit 7"};
    EXPECT_TRUE(WaitUntil([&] { return machine.screenSaver == held && machine.IsSleepHeld(); }));
    EXPECT_FALSE(WaitUntil([&] { return machine.screenSaver != held || !machine.IsSleepHeld(); }, 100ms));
    awake.reset();
    EXPECT_TRUE(WaitUntil([&] { return machine.screenSaver == released && !machine.IsSleepHeld(); }));

    machine.screenSaver.clear();
    machine.sleepHold = -1;
    awake.emplace("화면 공유 중");
    awake.reset();  // before anybody has answered
    EXPECT_TRUE(WaitUntil([&] { return machine.sleepHold >= 0; }));
    EXPECT_TRUE(WaitUntil([&] { return machine.screenSaver == released && !machine.IsSleepHeld(); }));
}

}  // namespace

TEST(KeepAwake, HoldsScreenSaverAndSleepExactlyAsLongAsItLives) {
    RunInOwnProcess(HoldAndRelease);
}
