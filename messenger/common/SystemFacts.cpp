#include "messenger/common/SystemFacts.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QNetworkInterface>
#include <QSysInfo>

namespace {

// The address that the kernel would put on a packet to the outside. Nothing is sent.
QString GetDefaultRouteAddress() {
    const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (probe < 0) return {};

    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(9);
    address.sin_addr.s_addr = htonl(0xCB007101);  // 203.0.113.1: reserved, so the default route leads there
    socklen_t length = sizeof address;
    const bool routed = connect(probe, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
                        getsockname(probe, reinterpret_cast<sockaddr*>(&address), &length) == 0;
    close(probe);
    return routed ? QHostAddress(ntohl(address.sin_addr.s_addr)).toString() : QString();
}

QString GetFirstInterfaceAddress() {
    for (const QNetworkInterface& interface : QNetworkInterface::allInterfaces()) {
        const auto flags = interface.flags();
        if (!(flags & QNetworkInterface::IsUp) || flags & QNetworkInterface::IsLoopBack) continue;
        for (const QNetworkAddressEntry& entry : interface.addressEntries()) {
            if (entry.ip().protocol() == QAbstractSocket::IPv4Protocol) return entry.ip().toString();
        }
    }
    return {};
}

}  // namespace

int IsProcessElevated() {
    return geteuid() == 0;
}

QString GetOsVersionString() {
    const QString version = QSysInfo::kernelVersion();
    return version.isEmpty() ? "?" : version;
}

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

QString GetLocalIPv4Address() {
    const QString address = GetDefaultRouteAddress();
    return address.isEmpty() ? GetFirstInterfaceAddress() : address;
}
