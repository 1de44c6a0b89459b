// What the features use to answer pages and to reach the session's machinery. The bridge implements it. UI
// thread.
//
// An answer calls a page function by name in every window, and the page that asked knows it. Operations
// without a context name the request that is running now, so they are only good during the command's own
// call; an answer that comes later passes the context.
#pragma once

#include <json/value.h>

#include <QString>
#include <string>

#include "messenger/page/JsRequestContext.h"

class IJsBridge {
public:
    virtual ~IJsBridge() = default;

    virtual void ResolveCtx(const JsRequestContext& context, const QString& defaultName,
                            const Json::Value& value) = 0;
    virtual void Resolve(const QString& defaultName, const Json::Value& value) = 0;
    virtual void ResolveRaw(const QString& defaultName, const std::string& json) = 0;
    virtual void RejectCtx(const JsRequestContext& context, const QString& defaultName,
                           const Json::Value& value) = 0;
    virtual void Reject(const QString& defaultName, const Json::Value& value) = 0;
    virtual void RejectCtxError(const JsRequestContext& context, const QString& defaultName, int code,
                                const QString& message) = 0;
    virtual void RejectError(const QString& defaultName, int code, const QString& message) = 0;
    virtual void ResolveInMain(const QString& defaultName, const Json::Value& value) = 0;

    virtual void ExecuteScriptEverywhere(const QString& script) = 0;
    virtual void ExecuteScriptInMain(const QString& script) = 0;
    virtual void PostToMain(const QString& json) = 0;

    // These three reach the window that asked, and no other. False when it is gone.
    virtual bool PostToSource(const JsRequestContext& context, const QString& json) = 0;
    virtual bool ResolveToSource(const JsRequestContext& context, const QString& defaultName,
                                 const Json::Value& value) = 0;
    virtual bool RejectToSource(const JsRequestContext& context, const QString& defaultName,
                                const Json::Value& value) = 0;

    // Posts an event to the main window and to every popup that isn't suspended.
    virtual void BroadcastEvent(const QString& json) = 0;

    // Runs a request as if the main page had posted it.
    virtual void DispatchMessage(const QString& request) = 0;
};
