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

// The other one, as the first word of a sentence, with a blank after it. The name may be empty.
QString GetSubject(const std::string& name);

// A launch that can't be: "invalidScheme", "missingNonce", "invalidServer".
Message DescribeLaunchError(const std::string& error);

// One to the user's own other device: this version can't serve it yet.
Message DescribeMissingMode();

// The end of a session, or why there is none: what "onViewerEvent" brings, but for "injected".
Message DescribeSessionEnd(const std::string& result, int64_t code);

// What a helper has to tell the guest whose PC is to be shown. Empty when there is nothing to tell.
QString DescribeGuest(const rcjson::Value& guest);

// ---- This PC, shown to somebody

// What a user can do who needs help.
Message DescribeHelp();

// "123 456", when a "waiting" report brings a number to read out.
QString FindNumber(const std::string& detail);

// The question whether somebody may see this PC.
Message DescribeQuestion(const std::string& peer);

// Of an "ended" report: "localEnded", "peerEnded", "connectionLost".
Message DescribeHostEnd(const std::string& reason);

// Of an "error" report, whose own words are often those of developers. It depends on whether somebody has
// seen this PC before.
enum class Seen { No, Yes };
Message DescribeHostError(const std::string& error, Seen seen);

// ---- Files

// Who offers what: of an "ask" event.
Message DescribeOffer(const rcjson::Value& ask);

// Why a send couldn't begin: of an "error" event.
QString DescribeSendError(const std::string& reason);

}  // namespace rc
