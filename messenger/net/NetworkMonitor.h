// Notices when the way to the internet is lost, comes back or changes (from Wi-Fi to a cable, say), and tells
// the main view, which owns it: a session that stands is then probed, a lost one is brought back without
// waiting. UI thread.
#pragma once

#include <QString>
#include <cstdint>
#include <functional>

// The interface that the machine would use to reach the internet.
struct NetRouteSnapshot {
    bool available = false;
    uint32_t interfaceIndex = 0;
    QString interfaceType;   // "Wi-Fi", "Ethernet", ...: for the log
    QString interfaceAlias;  // "wlan0"
};

enum class NetworkChange { None, Lost, Restored, RouteChanged };

class CNetworkMonitor {
public:
    // Called two seconds after the last of a burst of changes, with the old and the new way as a text for the
    // log.
    using Callback = std::function<void(NetworkChange change, const QString& text)>;
    explicit CNetworkMonitor(Callback onChange);
    ~CNetworkMonitor();

    // False when the system tells nothing; then reconnecting relies on its delays alone.
    bool Start();
    void Stop();

    // A route lookup; nothing is sent.
    static NetRouteSnapshot SnapshotRoute();
    static NetworkChange ClassifyChange(const NetRouteSnapshot& before, const NetRouteSnapshot& now);
};
