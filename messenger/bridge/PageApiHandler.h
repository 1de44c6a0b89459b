// The pages' POST calls by their path ("apiPost"). What the program knows better than a plain REST call goes
// to who knows it: the project service, say. UI thread; the bridge owns it.
#pragma once

#include <json/value.h>

#include "messenger/page/ICommandHandler.h"
#include "messenger/projects/ProjectSync.h"

class CPageApiHandler final : public ICommandHandler {
public:
    // The project service must outlive it.
    explicit CPageApiHandler(CProjectSync& projects) : projects_(projects) {}

    void apiPost(const JsRequestContext& context, const Json::Value& request);

private:
    CProjectSync& projects_;
};
