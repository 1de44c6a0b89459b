// Base of every feature's handler: the object whose methods the pages call. It answers through the bridge and
// asks the servers through the router; both are there before the first command and outlive it. UI thread.
//
// Whatever waits for an answer, of a server, a store or a page, does so for the session that it began in:
// GetSession() for the stores' jobs and other posted calls, InSession() for the router's callbacks. When the
// session ends they are dropped.
#pragma once

#include <json/value.h>

#include <memory>
#include <utility>

#include "messenger/net/RequestRouter.h"
#include "messenger/page/Answers.h"
#include "messenger/page/IJsBridge.h"
#include "platform/UiThread.h"
#include "platform/WhileAlive.h"

class ICommandHandler {
public:
    virtual ~ICommandHandler() = default;

    // The session has ended.
    void Reset();

    // Applies a push of the server that is this handler's. Returns whether it did.
    virtual bool OnPush(int /*commandCode*/, const Json::Value& /*body*/) { return false; }

    void SetBridge(IJsBridge* bridge) { bridge_ = bridge; }
    void SetRouter(CRequestRouter* router) { router_ = router; }

protected:
    // Drops what the handler knows of the session that has ended.
    virtual void OnReset() {}

    UiAnchor::Target GetSession() const { return session_->GetTarget(); }
    template <typename Callback>
    auto InSession(Callback callback) const {
        return WhileAlive(GetSession(), std::move(callback));
    }
    QString GetOwnUserId() const { return router_->GetUserId(); }

    void Answer(const JsRequestContext& context, const Json::Value& answer = SuccessAnswer()) const {
        bridge_->Resolve(context, answer);
    }
    void Refuse(const JsRequestContext& context, int code, const QString& message) const {
        bridge_->Reject(context, ErrorAnswer(code, message));
    }

    // `then` gets the server's reply; without one, the page gets it. A refusal is the page's answer, too.
    void AskServer(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                   std::function<void(const Json::Value& reply)> then = {}) const;

    // What the server has answered to a Post() is the page's answer. `failure` is said when it hasn't.
    void AnswerPost(const JsRequestContext& context, const CHttpResponse& response,
                    const QString& failure) const;

    IJsBridge* bridge_ = nullptr;
    CRequestRouter* router_ = nullptr;

private:
    std::unique_ptr<UiAnchor> session_ = std::make_unique<UiAnchor>();
};
