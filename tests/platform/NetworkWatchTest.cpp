#include "platform/NetworkWatch.h"

#include <gtest/gtest.h>

#include <QHostAddress>

TEST(LocalIPv4Address, IsOneOfThisMachinesOwn) {
    const QHostAddress address(GetLocalIPv4Address());
    if (address.isNull()) GTEST_SKIP() << "this machine has no network";
    EXPECT_TRUE(QNetworkInterface::allAddresses().contains(address));
    EXPECT_FALSE(address.isLoopback());
}
