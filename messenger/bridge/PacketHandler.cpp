#include "messenger/bridge/PacketHandler.h"

#include <QByteArray>
#include <algorithm>
#include <optional>

#include "messenger/common/Json.h"

namespace {

std::optional<SeedCbcCipher::Key> ParseSeedKey(const std::string& text) {
    SeedCbcCipher::Key key;
    const QByteArray digits = QByteArray::fromStdString(text).toLower();
    const QByteArray bytes = QByteArray::fromHex(digits);
    // fromHex() passes over what isn't a digit.
    if (text.size() != 2 * key.size() || bytes.toHex() != digits) return std::nullopt;
    std::ranges::copy(bytes, key.begin());
    return key;
}

}  // namespace

CPacketHandler::CPacketHandler(NetworkThread& network, KelClient& kelClient, IKelSessionListener& listener)
    : kelClient_(kelClient), listener_(listener), line_(network) {
    line_.SetListener(this);
}

// The next user's page shall neither hear nor speak for the one who has left.
void CPacketHandler::OnReset() {
    CloseLine();
    line_.ForgetSeedKey();
}

void CPacketHandler::CloseLine() {
    attempt_ = 0;
    line_.Disconnect();
}

void CPacketHandler::connect(const JsRequestContext&, const Json::Value& request) {
    const Json::Value server = JsonGetDataObject(request, "host");
    attempt_ = line_.Connect({.host = JsonGetCString(server, "host"),
                              .port = JsonGetInt(server, "port"),
                              .framing = KelFraming::SeedPackets});
}

void CPacketHandler::disconnect(const JsRequestContext&, const Json::Value&) {
    // Without a session there is nothing to end, and the reconnect that follows would sign somebody in.
    if (!kelClient_.IsIdle()) kelClient_.Disconnect("FE_DISCONNECT_CMD");
    CloseLine();
    TellPage("disconnected");
}

void CPacketHandler::send(const JsRequestContext&, const Json::Value& request) {
    if (line_.SendSeedPacket(JsonGetString(request, "data"))) {
        TellPage("sent");
    } else {
        TellPage("error", "message", "전송 실패");
    }
}

void CPacketHandler::setSeedKey(const JsRequestContext&, const Json::Value& request) {
    const std::optional<SeedCbcCipher::Key> key = ParseSeedKey(JsonGetString(request, "key"));
    if (!key) return TellPage("error", "message", "키 길이 오류 (32 hex chars)");
    line_.SetSeedKey(*key);
    TellPage("seedKeySet");
}

void CPacketHandler::OnTransportState(ConnectAttempt attempt, KelTransportState state) {
    if (attempt == attempt_ && state == KelTransportState::Connected) TellPage("connected");
    if (attempt == attempt_ && state == KelTransportState::Failed) TellPage("error", "message", "연결 실패");
    listener_.OnTransportStatus(state);
}

void CPacketHandler::OnTransportFrames(ConnectAttempt attempt, const std::string& text) {
    if (attempt == attempt_) TellPage("data", "payload", text);
}

void CPacketHandler::OnTransportError(ConnectAttempt, int code, const QString&) {
    listener_.OnTransportError(code);
}

void CPacketHandler::TellPage(const char* event, const char* member, const std::string& value) const {
    Json::Value message;
    message["event"] = event;
    if (member) message[member] = value;
    bridge_->PostToMain(JsonToCString(message));
}
