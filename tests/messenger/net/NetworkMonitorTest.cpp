#include "messenger/net/NetworkMonitor.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <QCoreApplication>
#include <cstdlib>

#include "platform/ManualClock.h"

using namespace std::chrono_literals;

namespace {

// Gives the test a network of its own: no interface but loopback, and no way out.
class NetworkMonitor : public ::testing::Test {
protected:
    void SetUp() override {
        if (unshare(CLONE_NEWNET) != 0) GTEST_SKIP() << "only root may have a network of his own";
    }
    ~NetworkMonitor() override {
        setns(machinesNetwork_, CLONE_NEWNET);
        close(machinesNetwork_);
    }

    void Change(const std::string& commands) {
        ASSERT_EQ(std::system(("set -e; " + commands).c_str()), 0) << commands;
        QCoreApplication::processEvents();
    }
    // A cable to a neighbour, in the network 10.NUMBER.0.0.
    static std::string Plug(const std::string& name, int number) {
        const std::string index = std::to_string(number);
        return "ip link add " + name + " index " + index + " type veth peer far-" + name +
               "; ip addr add 10." + index + ".0.2/24 dev " + name + "; ip link set far-" + name +
               " up; ip link set " + name + " up; until ip link show " + name +
               " | grep -q 'state UP'; do sleep 0.01; done; ";
    }
    std::string TakeHeard() { return std::exchange(heard_, {}); }

    ManualClock clock;
    CNetworkMonitor monitor{[this](NetworkChange change, const QString& text) {
        heard_ += std::vector<std::string>{"none", "lost", "restored", "changed"}.at(int(change)) + ": " +
                  text.toStdString() + "; ";
    }};

private:
    const int machinesNetwork_ = open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC);
    std::string heard_;
};

}  // namespace

TEST_F(NetworkMonitor, TellsOnceAndWhenItIsQuietHowTheWayToTheInternetHasChanged) {
    Change(Plug("cable", 101) + Plug("dock", 102));
    ASSERT_TRUE(monitor.Start());

    Change("ip route add default via 10.101.0.1");
    clock.Advance(1999ms);
    Change("ip addr add 10.9.0.2/24 dev dock");
    clock.Advance(1999ms);
    EXPECT_EQ(TakeHeard(), "");
    clock.Advance(1ms);
    EXPECT_EQ(TakeHeard(), "restored: 없음 (if#0) → Ethernet cable(if#101); ");

    Change("ip route replace default via 10.102.0.1");
    clock.Advance(2s);
    EXPECT_EQ(TakeHeard(), "changed: Ethernet cable(if#101) → Ethernet dock(if#102); ");

    Change("ip addr add 10.8.0.2/24 dev cable");
    clock.Advance(2s);
    EXPECT_EQ(TakeHeard(), "none: Ethernet dock(if#102) → Ethernet dock(if#102); ");

    Change("ip link set dock down");
    clock.Advance(2s);
    EXPECT_EQ(TakeHeard(), "lost: Ethernet dock(if#102) → 없음 (if#0); ");

    monitor.Stop();
    Change("ip route add default via 10.101.0.1");
    clock.Advance(2s);
    EXPECT_EQ(TakeHeard(), "");
}
