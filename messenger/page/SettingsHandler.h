// What the user sets for this machine: whether the messenger starts with the session, and in which corner of
// the screen notifications appear. The bridge owns it. UI thread.
#pragma once

#include <QThreadPool>
#include <functional>
#include <utility>

#include "messenger/page/ICommandHandler.h"
#include "platform/UiThread.h"

class CSettingsHandler final : public ICommandHandler {
public:
    // `moveNotifications` puts those that are on the screen into the new corner.
    explicit CSettingsHandler(std::function<void()> moveNotifications);

    // Named like their actions.
    void getAutoStartEnabled(const JsRequestContext& context, const Json::Value& request);
    void setAutoStartEnabled(const JsRequestContext& context, const Json::Value& request);
    void getNotificationPosition(const JsRequestContext& context, const Json::Value& request);
    void setNotificationPosition(const JsRequestContext& context, const Json::Value& request);

private:
    void OnAutoStartSet(const JsRequestContext& context, bool isEnabled, int error) const;

    const std::function<void()> moveNotifications_;
    UiAnchor anchor_;
    QThreadPool worker_;  // one thread: the last choice counts
};
