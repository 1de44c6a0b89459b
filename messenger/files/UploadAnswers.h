// How servers answer when a file is sent to them. Any thread.
#pragma once

#include <QString>
#include <optional>

#include "platform/net/HttpMessages.h"

struct UploadFailure {
    QString message;  // for the page; may be empty when there is a code
    int code = 0;     // the server's own, or the HTTP status; 0 without an answer
};

// Nothing when the server has taken what was sent: a success can be an error in disguise, and come from a
// proxy.
std::optional<UploadFailure> GetUploadFailure(const HttpAnswer& answer);
