#include "platform/DesktopTheme.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>

namespace {

constexpr char kPath[] = "/org/freedesktop/portal/desktop";
constexpr char kSettings[] = "org.freedesktop.portal.Settings";

}  // namespace

bool IsSystemDarkTheme() {
    constexpr int kDark = 1;
    constexpr int kPatienceMs = 200;

    QDBusMessage question =
        QDBusMessage::createMethodCall("org.freedesktop.portal.Desktop", kPath, kSettings, "Read");
    question.setArguments({"org.freedesktop.appearance", "color-scheme"});
    question.setAutoStartService(false);
    const QDBusMessage answer = QDBusConnection::sessionBus().call(question, QDBus::Block, kPatienceMs);
    if (answer.type() != QDBusMessage::ReplyMessage || answer.arguments().isEmpty()) return false;

    // The value lies in a variant within a variant.
    QVariant value = answer.arguments().first();
    while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
    return value.toInt() == kDark;
}

DesktopThemeWatch::DesktopThemeWatch(std::function<void(bool)> onTheme) : onTheme_(std::move(onTheme)) {
    worker_.setMaxThreadCount(1);
    // The first call connects to the bus, which may take its time.
    worker_.start([this, watch = anchor_.GetTarget()] {
        QDBusConnection::sessionBus();
        PostToUi(watch, [this] {
            QDBusConnection::sessionBus().connect({}, kPath, kSettings, "SettingChanged", this, SLOT(Ask()));
        });
    });
    Ask();
}

void DesktopThemeWatch::Ask() {
    worker_.start([this, watch = anchor_.GetTarget()] {
        PostToUi(watch, [this, isDark = IsSystemDarkTheme()] { onTheme_(isDark); });
    });
}
