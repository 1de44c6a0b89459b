#include "platform/DesktopTheme.h"

#include <gtest/gtest.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QThread>
#include <atomic>
#include <vector>

#include "tests/WaitUntil.h"
#include "tests/platform/OwnBus.h"

namespace {

// The part of the desktop that tells applications of its theme.
class SettingsPortal : public QDBusVirtualObject {
public:
    std::atomic<uint> colorScheme = 0;

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& question, const QDBusConnection& bus) override {
        if (question.arguments() != QVariantList{"org.freedesktop.appearance", "color-scheme"}) return false;
        const QDBusVariant value(QVariant::fromValue(colorScheme.load()));
        return bus.send(question.createReply(QVariant::fromValue(QDBusVariant(QVariant::fromValue(value)))));
    }
};

}  // namespace

TEST(SystemDarkTheme, IsWhatTheDesktopSays) {
    const OwnBus ownBus;
    qputenv("DBUS_SESSION_BUS_ADDRESS", ownBus.GetAddress());
    EXPECT_FALSE(IsSystemDarkTheme()) << "nobody answers";

    QThread desktop;
    desktop.start();
    SettingsPortal portal;
    portal.moveToThread(&desktop);
    QDBusConnection bus = QDBusConnection::connectToBus(ownBus.GetAddress(), "desktop");
    ASSERT_TRUE(bus.registerVirtualObject("/org/freedesktop/portal/desktop", &portal));
    ASSERT_TRUE(bus.registerService("org.freedesktop.portal.Desktop"));

    for (const auto& [scheme, dark] : {std::pair{0u, false}, {1u, true}, {2u, false}}) {
        portal.colorScheme = scheme;
        EXPECT_EQ(IsSystemDarkTheme(), dark) << scheme;
    }

    std::vector<bool> told;
    const DesktopThemeWatch watch([&](bool isDark) { told.push_back(isDark); });
    ASSERT_TRUE(WaitUntil([&] { return told == std::vector{false}; }));
    portal.colorScheme = 1;
    EXPECT_TRUE(WaitUntil([&] {
        bus.send(QDBusMessage::createSignal("/org/freedesktop/portal/desktop",
                                            "org.freedesktop.portal.Settings", "SettingChanged"));
        return told.back();
    }));

    QDBusConnection::disconnectFromBus("desktop");
    desktop.quit();
    desktop.wait();
}
