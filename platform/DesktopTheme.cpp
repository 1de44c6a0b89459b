#include "platform/DesktopTheme.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>

bool IsSystemDarkTheme() {
    constexpr int kDark = 1;
    constexpr int kPatienceMs = 200;

    QDBusMessage question =
        QDBusMessage::createMethodCall("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                       "org.freedesktop.portal.Settings", "Read");
    question.setArguments({"org.freedesktop.appearance", "color-scheme"});
    question.setAutoStartService(false);
    const QDBusMessage answer = QDBusConnection::sessionBus().call(question, QDBus::Block, kPatienceMs);
    if (answer.type() != QDBusMessage::ReplyMessage || answer.arguments().isEmpty()) return false;

    // The value lies in a variant within a variant.
    QVariant value = answer.arguments().first();
    while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
    return value.toInt() == kDark;
}
