#include "remote/runner/line/ExchangeResult.h"

#include <utility>

#include "remote/common/Json.h"
#include "remote/common/Log.h"
#include "remote/common/Text.h"

namespace rc {

namespace {

const rcjson::Value* FindObject(const rcjson::Value& parent, std::string_view key) {
    const rcjson::Value* object = parent.Find(key);
    return object && object->IsObject() ? object : nullptr;
}

void ParseVersionGate(const std::string& body, ExchangeResult& result) {
    result.versionGate = true;
    rcjson::Value reply;
    if (!rcjson::Parse(body, reply)) return;
    result.latestVersion = reply.GetString("latestVersion");
    result.downloadUrl = reply.GetString("downloadUrl");
}

// What is wrong, for the user; nothing when all is there. So do the other two.
std::string ReadSession(const rcjson::Value& session, ExchangeResult& result) {
    result.sessionId = session.GetString("sessionId");
    result.role = session.GetString("role");
    result.participantId = session.GetString("participantId");
    const rcjson::Value* viewOnly = session.Find("viewOnly");
    if (!viewOnly || !viewOnly->IsBool()) {
        Log(LogLevel::Warn, "exchange 응답에 viewOnly 없음 — view-only 로 강제");
    }
    result.viewOnly = session.GetBool("viewOnly", true);
    if (result.sessionId.empty() || result.role.empty() || result.participantId.empty()) {
        return "BE 응답 세션 메타 결손";
    }
    if (const rcjson::Value* peer = FindObject(session, "peer")) {
        result.peerUserName = peer->GetString("userName");
    }
    return {};
}

std::string ReadRelay(const rcjson::Value& reply, ExchangeResult& result) {
    const rcjson::Value* relay = FindObject(reply, "relay");
    const rcjson::Value* tcp = relay ? FindObject(*relay, "tcp") : nullptr;
    if (!tcp) return "relay TCP 주소 미제공";
    if (const rcjson::Value* tls = tcp->Find("tls"); tls && !tls->AsBool()) {
        Log(LogLevel::Warn, "BE tcp.tls 가 true 고정 계약 위반 — 접속하지 않음");
        return "relay tcp descriptor 가 TLS 가 아님 — 세션 거부";
    }
    result.relayHost = tcp->GetString("host");
    const int64_t port = tcp->GetInt("port");
    if (result.relayHost.empty() || port < 1 || port > 0xFFFF) return "relay 주소 형식 오류";
    result.relayPort = static_cast<uint16_t>(port);
    if (const rcjson::Value* webrtc = FindObject(*relay, "webrtc")) {
        result.webrtcServerVideoOnly = webrtc->GetString("mode") == "server" && webrtc->GetBool("videoOnly");
    }
    return {};
}

void ReadGuest(const rcjson::Value& reply, ExchangeResult& result) {
    const rcjson::Value* guest = FindObject(reply, "guest");
    if (!guest) return;
    const rcjson::Value* approval = guest->Find("approvalRequired");
    if (approval && approval->IsBool()) result.guestApprovalRequired = approval->AsBool();
    result.guestLabel = guest->GetString("label");
    result.guestConnectCode = guest->GetString("connectCode");
}

std::string ReadReply(const std::string& body, ExchangeResult& result) {
    rcjson::Value reply;
    if (!rcjson::Parse(body, reply) || !reply.IsObject()) return "BE 응답 파싱 실패";
    const int64_t errorCode = reply.GetInt("errorCode", -1);
    if (errorCode != 0) return "BE 거부(errorCode=" + std::to_string(errorCode) + ")";
    result.sessionToken = reply.GetString("sessionToken");
    const rcjson::Value* session = FindObject(reply, "session");
    if (result.sessionToken.empty() || !session) return "BE 응답 필드 결손";
    std::string problem = ReadSession(*session, result);
    if (problem.empty()) problem = ReadRelay(reply, result);
    if (problem.empty()) ReadGuest(reply, result);
    return problem;
}

}  // namespace

ExchangeResult ReadExchangeReply(int status, std::string body, const char* denied) {
    ExchangeResult result;
    if (status == 426) {
        ParseVersionGate(body, result);
        result.error = "새 버전이 나왔어요. 새 버전을 받아 설치한 뒤 다시 실행해 주세요.";
        Log(LogLevel::Warn, "exchange 426 — 게스트 버전 게이트(현재 %s · 최신 %s)",
            AppVersionString().c_str(), result.latestVersion.empty() ? "?" : result.latestVersion.c_str());
    } else if (status == 401) {
        result.error = denied;
        Log(LogLevel::Warn, "exchange 401 (만료·재사용·상태 위반 중 하나 — 서버 audit 참조)");
    } else if (status != 200) {
        result.error = "BE 오류 응답(" + std::to_string(status) + ")";
    } else if (std::string problem = ReadReply(body, result); !problem.empty()) {
        result = {.error = std::move(problem)};
    } else {
        Log(LogLevel::Info, "exchange 성공 session=%s role=%s participant=%s",
            TruncateForLog(result.sessionId).c_str(), result.role.c_str(),
            TruncateForLog(result.participantId).c_str());
        result.rawReply = std::move(body);
    }
    return result;
}

}  // namespace rc
