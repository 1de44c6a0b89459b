// What became of one REST request. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <string>

struct CHttpResponse {
    int status = 0;       // the HTTP status; 0 = no answer came, `error` says why
    Json::Value body;     // null when the answer was empty or not JSON
    std::string rawBody;  // as received
    QString error;        // "deadline" when the time was up

    bool IsHttpSuccess() const { return 200 <= status && status <= 299; }
    bool IsTransportError() const { return status == 0; }

    // The body's "errorCode": 0 when it has none, -1 when it isn't a number that an int holds.
    int GetErrorCode() const;
    // The body's "errorMessage", else the transport's error text.
    QString GetErrorMessage() const;

    // An HTTP success without an error code.
    bool IsOk() const { return IsHttpSuccess() && GetErrorCode() == 0; }
    // The server itself has answered, with a result or with an error code of its own.
    bool HasJsonResult() const;
    // The HTTP status of a failure, -999 where the status doesn't tell one.
    int GetFailureCode() const;
};

// For a request whose time was up.
CHttpResponse MakeDeadlineResponse();
