// What the kernel says of the machine's networks.
#pragma once

#include <QNetworkInterface>
#include <QSocketNotifier>
#include <functional>
#include <memory>

// The interface by which a packet to the internet would leave; an invalid one when there is no way out. A
// look-up; nothing is sent. Any thread.
QNetworkInterface FindInternetInterface();

// The machine's own address on that interface, or else the first one that another machine could reach; empty
// when there is none. Any thread.
QString GetLocalIPv4Address();

// Calls whenever an interface, an address or a route has changed, as long as it lives. UI thread.
class NetworkWatch {
public:
    // Null, and errno says why, when the kernel doesn't tell.
    static std::unique_ptr<NetworkWatch> Start(std::function<void()> onChange);
    ~NetworkWatch();

private:
    NetworkWatch(int socket, std::function<void()> onChange);
    void Read();

    const int socket_;
    std::function<void()> onChange_;
    QSocketNotifier notifier_;
};
