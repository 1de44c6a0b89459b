// The signed-in user's own settings, as the server keeps them, and what others see of the user: status
// message and profile. How long it takes until the user counts as away, and how lists show people, stays on
// this machine.
//
// The bridge owns it. UI thread.
#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "messenger/page/ICommandHandler.h"
#include "platform/RetryTimer.h"

class CConfigHandler final : public ICommandHandler {
public:
    // Takes "configReady".
    void SetReadyCallback(std::function<void(const QString& eventName)> onReady) {
        readyCallback_ = std::move(onReady);
    }

    // Fetches the settings, at each start of a session. Pages that ask meanwhile wait. When it fails they get
    // what is known, and it is tried again.
    void AutoSyncConfig();

    // ---- The pages' commands

    void getUserConfig(const JsRequestContext& context, const Json::Value& request);
    void setUserConfig(const JsRequestContext& context, const Json::Value& request);
    // How lists show people and in which order. Pages say it in words of their own.
    void setUserDisplayMode(const JsRequestContext& context, const Json::Value& request);
    void setUserSortMode(const JsRequestContext& context, const Json::Value& request);
    void changeStatusMessage(const JsRequestContext& context, const Json::Value& request);
    void updateProfile(const JsRequestContext& context, const Json::Value& request);

private:
    void OnReset() override;
    void FetchConfig();
    void OnConfigReady();
    Json::Value BuildConfigReply() const;
    void StoreMode(const JsRequestContext& context, const QString& key, const Json::Value& request);
    void SetAwaySetting(const JsRequestContext& context, const QString& value);
    Json::Value DescribeUser(const char* member, const Json::Value& value) const;

    std::function<void(const QString&)> readyCallback_;
    Json::Value configs_ = Json::objectValue;  // texts by key
    bool configReady_ = false;                 // in this session: they have come, or couldn't be had
    std::vector<JsRequestContext> configWaiters_;
    RetryTimer retry_{[this] { FetchConfig(); }};
};
