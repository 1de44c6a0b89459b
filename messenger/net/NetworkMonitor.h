// Notices when the way to the internet is lost, comes back or changes (from Wi-Fi to a cable, say), and tells
// the server session, which owns it: a session that stands is then probed, a lost one is brought back without
// waiting. UI thread.
#pragma once

#include <QString>
#include <chrono>
#include <functional>
#include <memory>

#include "platform/NetworkWatch.h"
#include "platform/Timer.h"

// The interface that the machine would use to reach the internet.
struct NetRouteSnapshot {
    bool available = false;
    int interfaceIndex = 0;
    QString interfaceType;   // "Wi-Fi", "Ethernet", ...
    QString interfaceAlias;  // "wlan0"
};

enum class NetworkChange { None, Lost, Restored, RouteChanged };

class CNetworkMonitor {
public:
    // Called two seconds after the last of a burst of changes, with the old and the new way as a text for the
    // log. Tests shorten the second.
    using Callback = std::function<void(NetworkChange change, const QString& text)>;
    explicit CNetworkMonitor(Callback onChange, std::chrono::milliseconds second = std::chrono::seconds(1));

    // False when the system tells nothing; then reconnecting relies on its delays alone.
    bool Start();
    void Stop();

private:
    void ClassifyChange();

    Callback onChange_;
    const std::chrono::milliseconds second_;
    NetRouteSnapshot lastSnapshot_;
    Timer burst_{[this] { ClassifyChange(); }};
    std::unique_ptr<NetworkWatch> watch_;
};
