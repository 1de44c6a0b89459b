// What waits for the answer to a request: a pair of callbacks, of which exactly one is called, once. An empty
// one swallows its answer. The answer is handed over to it, with all the lists in it. UI thread.
//
// A refusal is an answer with an error code of the server's own. The two handlers here may call `onOk` with
// one, since connection and sign-in read more of it than the code. The typed Send() of the router and that of
// the HTTP client always make an error of it.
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

// `onOk` for those answers alone by which the server has done what it was asked. A refusal is an error.
template <typename Response>
ResponseCallback<Response> WithoutRefusals(ResponseCallback<Response> onOk, ErrorCallback onError) {
    return [onOk = std::move(onOk), onError = std::move(onError)](Response response) {
        if (!response.IsOk()) {
            if (onError) onError(response.code, response.message);
        } else if (onOk) {
            onOk(std::move(response));
        }
    };
}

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
