#include "remote/app/core/CoreStatus.h"

#include <QRegularExpression>
#include <map>

namespace rc {

namespace {

constexpr char kNoServer[] = "서버에 연결할 수 없어요. 네트워크를 확인한 뒤 다시 시도해 주세요.";

const QRegularExpression& GetConnectCodePattern() {
    static const QRegularExpression pattern("(?<=접속번호 )[0-9 -]*[0-9]");
    return pattern;
}

// Some errors are in developers' words.
QString Reword(const QString& error) {
    for (const char* start : {"BE 요청", "BE 응답 수신", "relay", "세션 복구 실패"}) {
        if (error.startsWith(start)) return kNoServer;
    }
    return error;
}

}  // namespace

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
    if (state == CoreState::Error) return Reword(detail);
    const QString end = state == CoreState::Ended ? DescribeSessionEnd(detail) : "";
    return end.isEmpty() ? detail : end;
}

QString CoreStatus::GetPeerName() const {
    constexpr int kMaxName = 40;
    return peer.isEmpty() ? "상대방" : peer.left(kMaxName) + " 님";
}

QString CoreStatus::GetConnectCode() const {
    return state == CoreState::Waiting ? GetConnectCodePattern().match(detail).captured() : "";
}

bool CoreStatus::IsPermissionError() const {
    return state == CoreState::Ended && detail.startsWith("권한 필요");
}

std::vector<PrivacyPane> CoreStatus::GetMissingPermissions() const {
    std::vector<PrivacyPane> missing;
    if (detail.contains("화면 기록")) missing.push_back(PrivacyPane::ScreenRecording);
    if (detail.contains("손쉬운 사용")) missing.push_back(PrivacyPane::Accessibility);
    return missing;
}

std::chrono::milliseconds GetSessionEndDisplayTime(const QString& detail) {
    return std::chrono::milliseconds(detail == "localEnded" ? 1500 : 15000);
}

std::string MaskConnectCode(const QString& detail) {
    return QString(detail).replace(GetConnectCodePattern(), "******").toStdString();
}

}  // namespace rc
