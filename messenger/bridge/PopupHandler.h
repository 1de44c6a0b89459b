// What pages ask of the windows beside the main one. Only a request that can't be fulfilled is answered. The
// bridge owns it. UI thread.
#pragma once

#include "messenger/page/ICommandHandler.h"

class ServerSession;

class CPopupHandler final : public ICommandHandler {
public:
    // The session outlives it.
    explicit CPopupHandler(ServerSession& session) : session_(session) {}

    // Named like its action. What the window shows is in the request's "type", or else in "windowType".
    void openWindow(const JsRequestContext& context, const Json::Value& request);

private:
    // Both go on with OpenWindow() when the store has answered.
    void FindRoomOfMembers(const JsRequestContext& context, const QString& typeName,
                           const Json::Value& request);
    void FindNoteSender(const JsRequestContext& context, const QString& typeName, const Json::Value& request);

    void OpenWindow(const JsRequestContext& context, const QString& typeName, const QString& title,
                    const Json::Value& request);
    QString GetWindowTitle(const QString& typeName, const Json::Value& request) const;
    QString GetRoomTitle(const Json::Value& request) const;
    Json::Value GetMembers(const Json::Value& request) const;
    Json::Value BuildWindowInitData(const Json::Value& request) const;

    ServerSession& session_;
};
