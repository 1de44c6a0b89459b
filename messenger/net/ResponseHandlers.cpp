#include "messenger/net/ResponseHandlers.h"

#include "messenger/common/Text.h"

std::optional<RequestFailure> GetRequestFailure(const CHttpResponse& response) {
    if (!response.IsHttpSuccess()) {
        const QString text =
            response.error.isEmpty() ? Utf8StringToCString(response.rawBody) : response.error;
        return RequestFailure{response.status, text};
    }
    if (!response.body.isObject()) return RequestFailure{-999, GetBodyFaultText(response)};
    if (response.IsOk()) return std::nullopt;
    return RequestFailure{response.GetErrorCode(), response.GetErrorMessage()};
}

QString GetBodyFaultText(const CHttpResponse& response) {
    return response.rawBody.empty() ? "서버 응답 본문이 비어 있음" : "서버 응답이 JSON 객체가 아님";
}
