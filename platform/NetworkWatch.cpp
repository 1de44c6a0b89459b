#include "platform/NetworkWatch.h"

#include <arpa/inet.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QHostAddress>
#include <cerrno>
#include <utility>

namespace {

// The address from which a packet to the internet would be sent; null when there is no route.
QHostAddress FindInternetAddress() {
    sockaddr_in rootNameServer{.sin_family = AF_INET, .sin_port = htons(53), .sin_addr = {}, .sin_zero = {}};
    inet_pton(AF_INET, "198.41.0.4", &rootNameServer.sin_addr);

    // Connecting a datagram socket chooses the route, and no more.
    const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in own{};
    socklen_t size = sizeof own;
    const bool hasRoute = connect(probe, reinterpret_cast<sockaddr*>(&rootNameServer), size) == 0 &&
                          getsockname(probe, reinterpret_cast<sockaddr*>(&own), &size) == 0;
    close(probe);
    return hasRoute ? QHostAddress(reinterpret_cast<sockaddr*>(&own)) : QHostAddress();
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

QNetworkInterface FindInternetInterface() {
    const QHostAddress address = FindInternetAddress();
    if (address.isNull()) return {};
    for (const QNetworkInterface& candidate : QNetworkInterface::allInterfaces()) {
        for (const QNetworkAddressEntry& entry : candidate.addressEntries()) {
            if (entry.ip() == address) return candidate;
        }
    }
    return {};
}

QString GetLocalIPv4Address() {
    const QHostAddress address = FindInternetAddress();
    return address.isNull() ? GetFirstInterfaceAddress() : address.toString();
}

std::unique_ptr<NetworkWatch> NetworkWatch::Start(std::function<void()> onChange) {
    const int kernel = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
    if (kernel < 0) return nullptr;
    sockaddr_nl topics{};
    topics.nl_family = AF_NETLINK;
    topics.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV4_ROUTE;
    if (bind(kernel, reinterpret_cast<sockaddr*>(&topics), sizeof topics) != 0) {
        const int error = errno;
        close(kernel);
        errno = error;
        return nullptr;
    }
    return std::unique_ptr<NetworkWatch>(new NetworkWatch(kernel, std::move(onChange)));
}

NetworkWatch::NetworkWatch(int socket, std::function<void()> onChange)
    : socket_(socket), onChange_(std::move(onChange)), notifier_(socket, QSocketNotifier::Read) {
    QObject::connect(&notifier_, &QSocketNotifier::activated, [this] { Read(); });
}

NetworkWatch::~NetworkWatch() {
    notifier_.setEnabled(false);
    close(socket_);
}

void NetworkWatch::Read() {
    char message[8192];  // that something has changed is enough to know
    while (recv(socket_, message, sizeof message, 0) > 0) {
    }
    onChange_();
}
