#include "remote/app/core/CoreStatus.h"

#include <QRegularExpression>
#include <map>

namespace rc {

namespace {

// Some errors are in developers' words, and those are no sentences.
QString Reword(const QString& error) {
    static constexpr char kNoServer[] = "서버에 연결할 수 없어요. 네트워크를 확인한 뒤 다시 시도해 주세요.";
    static constexpr char kOther[] =
        "문제가 생겨서 멈췄어요. 잠시 뒤에 다시 시도해 주세요. 계속되면 관리자에게 알려 주세요.";
    static const std::pair<const char*, const char*> causes[] = {
        {"BE 요청", kNoServer},
        {"BE 응답 수신", kNoServer},
        // The server names no relay, or a wrong one: the user's network is as it should be.
        {"relay TCP 주소", kOther},
        {"relay tcp descriptor", kOther},
        {"relay 주소 형식", kOther},
        {"relay", kNoServer},
        {"세션 수립 실패", kNoServer},
        {"세션 복구 실패", kNoServer},
        {"WebRTC 화면 연결", "화면을 더 보낼 수 없어서 연결을 끝냈어요."},
        {"nonce 미보유", "이미 사용한 링크예요. 메신저에서 원격제어를 다시 시작해 주세요."},
        {"창 단위 공유는", "이 연결로는 창만 보여 줄 수 없어요. 다시 시작해서 화면을 골라 주세요."},
        {"캡처 가능한 디스플레이 없음",
         "이 데스크톱의 화면은 보여 줄 수 없어요. 로그인할 때 Xorg를 골라 주세요."}};
    for (const auto& [start, text] : causes) {
        if (error.startsWith(start)) return text;
    }
    static const QRegularExpression sentence("[요다][.]?$|^[ -~]*$");
    if (error.contains(sentence)) return error;
    return kOther;
}

}  // namespace

QString GetDisplayName(PrivacyPane pane) {
    return pane == PrivacyPane::ScreenRecording ? "화면 기록" : "손쉬운 사용";
}

std::vector<PrivacyPane> HostPermissions::GetMissing() const {
    std::vector<PrivacyPane> missing;
    if (!screenRecording) missing.push_back(PrivacyPane::ScreenRecording);
    if (!accessibility) missing.push_back(PrivacyPane::Accessibility);
    return missing;
}

QString DescribeSessionEnd(const QString& detail) {
    static const std::map<QString, const char*> texts = {
        {"localEnded", "원격지원을 종료했습니다."},
        {"peerEnded", "상대방이 원격지원을 종료했습니다."},
        {"connectionLost", "연결이 끊겨 원격지원이 종료되었습니다."},
        {"hostPermissionDenied",
         "상대방 PC 에서 화면 기록·손쉬운 사용 권한이 허용되지 않아 원격지원을 시작할 수 없습니다.\n"
         "상대방이 시스템 설정 > 개인정보 보호 및 보안에서 허용한 뒤 다시 요청해 주세요."}};
    const auto found = texts.find(detail);
    return found == texts.end() ? QString() : found->second;
}

QString CoreStatus::GetMessage() const {
    if (state == CoreState::Error && !updateAvailable) return Reword(detail);
    const QString end = state == CoreState::Ended ? DescribeSessionEnd(detail) : "";
    return end.isEmpty() ? detail : end;
}

QString CoreStatus::GetPeerName() const {
    constexpr int kMaxName = 40;
    return peer.isEmpty() ? "상대방" : peer.left(kMaxName) + " 님";
}

bool CoreStatus::IsPermissionError() const {
    return state == CoreState::Ended && detail.startsWith("권한 필요");
}

std::vector<PrivacyPane> CoreStatus::GetMissingPermissions() const {
    const auto isNamed = [this](PrivacyPane pane) { return detail.contains(GetDisplayName(pane)); };
    return HostPermissions{.accessibility = !isNamed(PrivacyPane::Accessibility),
                           .screenRecording = !isNamed(PrivacyPane::ScreenRecording)}
        .GetMissing();
}

std::chrono::milliseconds GetSessionEndDisplayTime(const QString& detail) {
    return std::chrono::milliseconds(detail == "localEnded" ? 1500 : 15000);
}

}  // namespace rc
