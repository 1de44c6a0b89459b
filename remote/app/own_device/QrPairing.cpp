#include "remote/app/own_device/QrPairing.h"

namespace rc {

std::optional<QrPairTicket> QrPairTicket::FromResponse(const rcjson::Value& answer) {
    QrPairTicket ticket = {.qrSessionId = answer.GetString("qrSessionId"),
                           .qrUrl = answer.GetString("qrUrl"),
                           .pcNonce = answer.GetString("pcNonce")};
    if (ticket.qrSessionId.empty() || ticket.qrUrl.empty() || ticket.pcNonce.empty()) return {};
    const int64_t seconds = answer.GetInt("expiresIn");
    if (seconds > 0) ticket.expiresIn = std::chrono::seconds(seconds);
    return ticket;
}

QrPairStatus QrPairStatus::FromResponse(const rcjson::Value& answer) {
    return {.status = answer.GetString("status", "EXPIRED"),
            .code = answer.GetString("code"),
            .error = answer.GetString("error")};
}

}  // namespace rc
