#include "messenger/files/UploadAnswers.h"

#include "messenger/common/Json.h"
#include "messenger/net/TransferClient.h"

std::optional<UploadFailure> GetUploadFailure(const HttpAnswer& answer) {
    if (answer.status == 0) return UploadFailure{"전송 중단 (" + DescribeTransferFailure(answer) + ")"};
    if (!IsSuccess(answer)) return UploadFailure{DescribeTransferFailure(answer), answer.status};
    if (answer.GetHeader("Content-Type").starts_with("text/html")) return UploadFailure{"서버 응답이 아님"};
    const Json::Value reply = ParseJsonUtf8(answer.body);
    const int code = GetJsonErrorCode(reply);
    if (code == 0) return {};
    return UploadFailure{JsonGetCString(reply, "errorMessage"), code};
}
