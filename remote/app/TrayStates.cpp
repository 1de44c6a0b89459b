#include "remote/app/TrayStates.h"

namespace rc {

namespace {

std::string DescribeSession(const std::string& name, CoreState state) {
    switch (state) {
        case CoreState::Connected:
            return name + " 중";
        case CoreState::AwaitingApproval:
            return name + " — 허용 대기";
        case CoreState::Starting:
        case CoreState::Waiting:
            return name + " 대기 중";
        default:
            return "QZ Remote";
    }
}

std::string DescribeOwnDevice(const OwnDeviceState& state) {
    switch (state.phase) {
        case OwnDevicePhase::Loading:
            return "확인 중…";
        case OwnDevicePhase::SignedOut:
            return "로그인 필요";
        case OwnDevicePhase::SigningIn:
            return "로그인 중…";
        case OwnDevicePhase::Pairing:
        case OwnDevicePhase::Registering:
            return "등록 중…";
        case OwnDevicePhase::Waiting:
            return "내 기기 대기 중";
        case OwnDevicePhase::Connecting:
        case OwnDevicePhase::Connected:
            return "연결 중: " + (state.viewerLabel.isEmpty() ? "원격" : state.viewerLabel.toStdString());
        case OwnDevicePhase::Removed:
            return "메신저에서 지운 기기";
        case OwnDevicePhase::Error:
            return "서버 연결 재시도 중";
        case OwnDevicePhase::Elsewhere:
            return "다른 창이 대기 중";
    }
    return {};
}

}  // namespace

std::optional<TrayState> TrayStateFor(TrayMode mode, const AutoStartStatus& autoStart,
                                      const CoreStatus& status, const OwnDeviceState& ownDevice) {
    if (mode == TrayMode::None) return {};
    if (mode == TrayMode::Chooser) return TrayState{.status = "QZ Remote"};
    if (mode == TrayMode::OwnDevice) {
        return TrayState{.status = DescribeOwnDevice(ownDevice),
                         .active = ownDevice.phase == OwnDevicePhase::Connected,
                         .canDisconnect = ownDevice.HasSession(),
                         .autoStart = autoStart.supported ? std::optional(autoStart.enabled) : std::nullopt};
    }
    const bool isConnected = status.state == CoreState::Connected;
    return TrayState{
        .status = DescribeSession(mode == TrayMode::Guest ? "게스트 지원" : "원격 지원", status.state),
        .active = isConnected,
        .canDisconnect = isConnected || status.state == CoreState::AwaitingApproval};
}

}  // namespace rc
