#include "messenger/files/UploadAnswers.h"

#include "messenger/common/Json.h"
#include "messenger/net/TransferClient.h"

std::optional<UploadFailure> GetUploadFailure(const HttpAnswer& answer) {
    if (answer.status == 0) return UploadFailure{"전송 중단 (" + DescribeTransferFailure(answer) + ")"};
    if (!IsSuccess(answer)) return UploadFailure{DescribeTransferFailure(answer), answer.status};
    const Json::Value reply = ParseJsonUtf8(answer.body);
    // Many servers call the JSON that answers a form so, too.
    const bool isPage = answer.GetHeader("Content-Type").starts_with("text/html") && !reply.isObject();
    if (isPage) return UploadFailure{"서버 응답이 아님"};
    const int code = GetJsonErrorCode(reply);
    if (code == 0) return {};
    return UploadFailure{JsonGetCString(reply, "errorMessage"), code};
}
