// The signed-in user's own settings, as the server keeps them, and what others see of the user: status,
// message, profile. How long it takes until the user counts as away stays on this machine.
//
// The bridge owns it. UI thread.
#pragma once

#include <functional>
#include <utility>

#include "messenger/page/ICommandHandler.h"

class CConfigHandler final : public ICommandHandler {
public:
    // Takes "configReady".
    void SetReadyCallback(std::function<void(const QString& eventName)> onReady) {
        readyCallback_ = std::move(onReady);
    }

    // Fetches the settings, at each start of a session. Pages that ask meanwhile wait.
    void AutoSyncConfig();

    // ---- The pages' commands

    void getUserConfig(const JsRequestContext& context, const Json::Value& request);
    void setUserConfig(const JsRequestContext& context, const Json::Value& request);
    void changeStatus(const JsRequestContext& context, const Json::Value& request);
    void changeStatusMessage(const JsRequestContext& context, const Json::Value& request);
    void updateProfile(const JsRequestContext& context, const Json::Value& request);

private:
    std::function<void(const QString&)> readyCallback_;
};
