// Windows may have a few events of theirs relayed to all others. Which window may send which, is decided
// here. UI thread.
#pragma once

#include <QString>

struct BroadcastSender {
    enum class Kind { Main, Popup, Unknown } kind = Kind::Unknown;  // Unknown: it has closed meanwhile
    QString page = {};                                              // a popup's, "issue.html" say
    bool isPanel = false;
};

// Why the event is not relayed; empty when it is.
QString ClassifyBroadcastSender(const QString& event, const BroadcastSender& sender);

// Both for the log.
QString DescribeRequestSender(const BroadcastSender& sender);
QString SanitizeForLog(const QString& text);
