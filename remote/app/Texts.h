// What happens in a session, as its user reads it. Names that the runner may come to use later have a general
// text, never a code on the screen. Any thread.
#pragma once

#include <QString>

#include "remote/common/Json.h"

namespace rc {

struct Message {
    QString title;
    QString detail;
};

// A launch that can't be: "invalidScheme", "missingNonce", "invalidServer".
Message DescribeLaunchError(const std::string& error);

// One that this version can't serve yet: "host", "guest", "own".
Message DescribeMissingMode(const std::string& mode);

// The end of a session, or why there is none: what "onViewerEvent" brings, but for "injected".
Message DescribeSessionEnd(const std::string& result, int64_t code);

// What a helper has to tell the guest whose PC is to be shown. Empty when there is nothing to tell.
QString DescribeGuest(const rcjson::Value& guest);

// ---- Files

QString FormatSize(int64_t bytes);

// Who offers what: of an "ask" event.
Message DescribeOffer(const rcjson::Value& ask);

// Why a send couldn't begin: of an "error" event.
QString DescribeSendError(const std::string& reason);

struct Outcome {
    QString text;
    bool isGood = false;
};
// How a transfer has ended: of a "progress" event.
Outcome DescribeOutcome(const std::string& outcome);

}  // namespace rc
