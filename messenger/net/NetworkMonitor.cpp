#include "messenger/net/NetworkMonitor.h"

#include <cerrno>
#include <utility>

#include "messenger/common/Log.h"

namespace {

QString GetInterfaceTypeName(QNetworkInterface::InterfaceType type) {
    switch (type) {
        case QNetworkInterface::Ethernet:
            return "Ethernet";
        case QNetworkInterface::Wifi:
            return "Wi-Fi";
        case QNetworkInterface::Ppp:
            return "PPP/VPN";
        case QNetworkInterface::Virtual:
            return "Tunnel/VPN";
        case QNetworkInterface::Phonet:
            return "Cellular";
        case QNetworkInterface::Loopback:
            return "Loopback";
        default:
            return "Other";
    }
}

NetRouteSnapshot SnapshotRoute() {
    const QNetworkInterface route = FindInternetInterface();
    if (!route.isValid()) return {};
    return {.available = route.flags().testFlags(QNetworkInterface::IsUp | QNetworkInterface::IsRunning),
            .interfaceIndex = route.index(),
            .interfaceType = GetInterfaceTypeName(route.type()),
            .interfaceAlias = route.name()};
}

NetworkChange Compare(const NetRouteSnapshot& before, const NetRouteSnapshot& now) {
    if (!before.available && !now.available) return NetworkChange::None;
    if (!now.available) return NetworkChange::Lost;
    if (!before.available) return NetworkChange::Restored;
    const bool isSame =
        before.interfaceIndex == now.interfaceIndex && before.interfaceType == now.interfaceType;
    return isSame ? NetworkChange::None : NetworkChange::RouteChanged;
}

QString Describe(const NetRouteSnapshot& route) {
    return QString("%1 %2(if#%3)")
        .arg(route.available ? route.interfaceType : "없음", route.interfaceAlias,
             QString::number(route.interfaceIndex));
}

}  // namespace

CNetworkMonitor::CNetworkMonitor(Callback onChange, std::chrono::milliseconds second)
    : onChange_(std::move(onChange)), second_(second) {}

bool CNetworkMonitor::Start() {
    Stop();
    lastSnapshot_ = SnapshotRoute();
    watch_ = NetworkWatch::Start([this] { burst_.StartOnce(2 * second_); });
    DebugLog(watch_ ? "[NetChange] 감시 시작 — 현재 경로: " + Describe(lastSnapshot_)
                    : QString("[NetChange] rtnetlink 실패 err=%1 — 네트워크 전이 감지 비활성").arg(errno));
    return watch_ != nullptr;
}

void CNetworkMonitor::Stop() {
    watch_.reset();
    burst_.Stop();
}

void CNetworkMonitor::ClassifyChange() {
    const NetRouteSnapshot before = std::exchange(lastSnapshot_, SnapshotRoute());
    onChange_(Compare(before, lastSnapshot_), Describe(before) + " → " + Describe(lastSnapshot_));
}
