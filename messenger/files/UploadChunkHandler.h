// The pages' commands for files that they hand over piece by piece. The bridge owns the handler. UI thread.
#pragma once

#include "messenger/files/UploadChunkStore.h"
#include "messenger/page/ICommandHandler.h"

class CUploadChunkHandler final : public ICommandHandler {
public:
    // The store outlives it.
    explicit CUploadChunkHandler(CUploadChunkStore& store) : store_(store) {}

    void uploadChunkBegin(const JsRequestContext& context, const Json::Value& request);
    void uploadChunkPart(const JsRequestContext& context, const Json::Value& request);
    void uploadChunkCommit(const JsRequestContext& context, const Json::Value& request);
    void uploadChunkAbort(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override { store_.Clear(); }

private:
    CUploadChunkStore::Reply ReplyTo(const JsRequestContext& context) const;

    CUploadChunkStore& store_;
};
