// Pairing by a code that the user's phone takes a picture of. Any thread.
#pragma once

#include <QString>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "remote/common/Json.h"

namespace rc {

// A secret until it has expired: never in the log, except for its session's id.
struct QrPairTicket {
    std::string qrSessionId;
    std::string qrUrl;
    std::string pcNonce;
    std::chrono::seconds expiresIn{180};

    // Nothing when the answer lacks one of the texts.
    static std::optional<QrPairTicket> FromResponse(const rcjson::Value& answer);
};

struct QrPairStatus {
    std::string status;  // "PENDING", "SCANNED", "APPROVED", "REJECTED", "CANCELLED", "EXPIRED"
    std::string code{};  // with which this PC signs in; a secret
    std::string error{};

    static QrPairStatus FromResponse(const rcjson::Value& answer);
};

// What the screen shows of it. With all empty, the code is being asked for.
struct QrPairView {
    std::string qrUrl{};
    int64_t expiresAtMs = 0;
    bool scanned = false;  // the phone has it, and its user decides
    QString error{};       // it has ended

    bool operator==(const QrPairView&) const = default;
};

}  // namespace rc
