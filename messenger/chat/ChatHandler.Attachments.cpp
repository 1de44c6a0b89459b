#include <utility>

#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/MultipartForm.h"
#include "messenger/store/DbReply.h"

void CChatHandler::UploadChatAttachment(const JsRequestContext& context, const Json::Value& request,
                                        Json::Value additional) {
    if (httpClient_.GetOrigin().empty()) return Refuse(context, -1, "연결 안 됨");
    Json::Value base64;
    additional.removeMember("base64", &base64);
    const QString fileName = JsonGetCString(additional, "fileName", "file");
    const std::string fileType = JsonGetString(additional, "mimeType", kAnyFileType);

    const auto decode = [=, base64 = std::move(base64)] {
        const auto file = base64.isString() ? DecodeBase64(base64.asString()) : std::nullopt;
        return file ? MakeMultipartForm({}, fileName, file->toStdString(), fileType) : SmallForm();
    };
    RunDetachedWithReply(GetSession(), decode, [=, this](SmallForm form) {
        if (form.body.empty()) return Refuse(context, -1, "base64 디코드 실패");
        CHttpRequest upload = CHttpRequest::MakePost(GetDefaultRestPath(KelCommand::UploadMedia), {});
        upload.rawBody = std::move(form.body);
        upload.headers["Content-Type"] = QString::fromStdString(form.type);
        upload.replayOn401 = true;
        httpClient_.Send(std::move(upload), InSession([=, this](const CHttpResponse& response) {
                             OnAttachmentUploaded(context, request, additional, response);
                         }));
    });
}

// The chat goes out with what the server says of the file, in place of the file.
void CChatHandler::OnAttachmentUploaded(const JsRequestContext& context, Json::Value request,
                                        Json::Value additional, const CHttpResponse& response) {
    if (!response.IsOk()) {
        return response.HasJsonResult() ? Refuse(context, response.GetErrorCode(), response.GetErrorMessage())
                                        : Refuse(context, response.GetFailureCode(), response.error);
    }
    if (response.body.isObject()) {
        for (const std::string& name : response.body.getMemberNames()) additional[name] = response.body[name];
    }
    additional.removeMember("base64");  // which would be uploaded again
    const bool isKnown =
        additional.isMember("fileId") || additional.isMember("fileUrl") || additional.isMember("uuid");
    if (!isKnown) return Refuse(context, -1, "업로드 응답에 파일 식별자 누락");
    request["additional"] = std::move(additional);
    sendChat(context, request);
}
