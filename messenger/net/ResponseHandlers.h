// What waits for the answer to a request: a pair of callbacks, of which exactly one is called, once. An empty
// one swallows its answer. The answer is handed over to it, with all the lists in it. UI thread.
//
// An answer that carries an error code of the server's own arrives differently on the two roads: a Kel reply
// reaches `onOk` with the code in its record, a REST reply reaches `onError`.
#pragma once

#include <json/value.h>

#include <QString>
#include <functional>
#include <optional>
#include <utility>

#include "messenger/net/HttpResponse.h"

using ErrorCallback = std::function<void(int code, const QString& text)>;
using JsonCallback = std::function<void(Json::Value body)>;
using HttpCallback = std::function<void(CHttpResponse response)>;
template <typename Response>
using ResponseCallback = std::function<void(Response response)>;

struct RequestFailure {
    int code = 0;
    QString text;
};

// How a typed REST request has failed; none when it succeeded. The code is the server's own, the HTTP status
// (0 without an answer), or -999 for a success that holds no JSON object.
std::optional<RequestFailure> GetRequestFailure(const CHttpResponse& response);

// Why the body of an HTTP success is of no use, when it isn't a JSON object.
QString GetBodyFaultText(const CHttpResponse& response);

// The handler of a Kel reply that is read into a record.
template <typename Response>
JsonCallback MakeKelResponseHandler(ResponseCallback<Response> onOk) {
    return [onOk = std::move(onOk)](Json::Value body) {
        if (!onOk) return;
        Response response;
        response.Parse(std::move(body));
        onOk(std::move(response));
    };
}

// The handler of a REST reply that is read into a record.
template <typename Response>
HttpCallback MakeHttpResponseHandler(ResponseCallback<Response> onOk, ErrorCallback onError) {
    return [onOk = std::move(onOk), onError = std::move(onError)](CHttpResponse reply) {
        if (const auto failure = GetRequestFailure(reply)) {
            if (onError) onError(failure->code, failure->text);
        } else if (onOk) {
            Response response;
            response.Parse(std::move(reply.body));
            onOk(std::move(response));
        }
    };
}
