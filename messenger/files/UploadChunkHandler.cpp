#include "messenger/files/UploadChunkHandler.h"

#include "messenger/common/Json.h"

void CUploadChunkHandler::uploadChunkBegin(const JsRequestContext& context, const Json::Value& request) {
    const int64_t fileSize = JsonGetInt64(request, "fileSize", -1);
    if (JsonGetString(request, "target").empty()) return Refuse(context, -404, "unsupported target");
    if (fileSize < 0) return Refuse(context, -1, "invalid fileSize");
    store_.Begin(context.sourceWindow, fileSize, JsonGetInt64(request, "chunkSize"), ReplyTo(context));
}

void CUploadChunkHandler::uploadChunkPart(const JsRequestContext& context, const Json::Value& request) {
    const QString transferId = JsonGetCString(request, "transferId");
    CUploadChunkStore::Part part{.index = JsonGetInt64(request, "index", -1),
                                 .offset = JsonGetInt64(request, "offset", -1),
                                 .size = JsonGetInt64(request, "size", -1),
                                 .base64 = JsonGetString(request, "base64")};
    const bool isWhole = !transferId.isEmpty() && part.index >= 0 && part.offset >= 0 && part.size >= 0 &&
                         JsonGetMember(request, "base64").isString();
    if (!isWhole) return Refuse(context, -1, "invalid params");
    store_.WritePart(transferId, std::move(part), ReplyTo(context));
}

void CUploadChunkHandler::uploadChunkCommit(const JsRequestContext& context, const Json::Value& request) {
    store_.Commit(JsonGetCString(request, "transferId"),
                  {.fileSize = JsonGetInt64(request, "fileSize", -1),
                   .chunks = JsonGetInt64(request, "totalChunks", -1)},
                  ReplyTo(context));
}

void CUploadChunkHandler::uploadChunkAbort(const JsRequestContext& context, const Json::Value& request) {
    store_.Abort(JsonGetCString(request, "transferId"));
    Answer(context);
}

CUploadChunkStore::Reply CUploadChunkHandler::ReplyTo(const JsRequestContext& context) const {
    return [=, this](const Json::Value& answer) {
        answer["errorCode"] == 0 ? bridge_->Resolve(context, answer) : bridge_->Reject(context, answer);
    };
}
