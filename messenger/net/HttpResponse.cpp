#include "messenger/net/HttpResponse.h"

#include "messenger/common/Json.h"

int CHttpResponse::GetErrorCode() const {
    return GetJsonErrorCode(body);
}

QString CHttpResponse::GetErrorMessage() const {
    return JsonGetCString(body, "errorMessage", error);
}

bool CHttpResponse::HasJsonResult() const {
    if (!body.isObject()) return false;
    return IsHttpSuccess() || (status != 0 && GetErrorCode() != 0);
}

int CHttpResponse::GetFailureCode() const {
    return status == 0 || IsHttpSuccess() ? -999 : status;
}

CHttpResponse MakeDeadlineResponse() {
    CHttpResponse response;
    response.error = "deadline";
    return response;
}
