// How long this machine keeps the user's chats, notes and notifications. The page hands over the rule, the
// user's own or the company's; whatever is older leaves the stores here, and nowhere else. It happens after
// each synchronisation, every full hour, after a wake and when the rule has changed, and never before the
// server has sent what this machine lacked.
//
// The bridge owns it. UI thread; the deletes are jobs on the stores' own lanes.
#pragma once

#include "messenger/channels/ChannelCache.h"
#include "messenger/page/ICommandHandler.h"

class CLocalRetentionHandler final : public ICommandHandler {
public:
    // The cache must outlive it.
    explicit CLocalRetentionHandler(CChannelCache& channelCache) : channelCache_(channelCache) {}

    // A connection begins, the user being signed in, and ends.
    void OnSessionStart();
    void OnDisconnected();

    // A part of the session is synchronised: "chatReady", "messageReady", "notiReady", or one that doesn't
    // matter here.
    void OnDomainReady(const QString& eventName);

    // The machine has woken up, or its screen was unlocked.
    void OnResume();

    // ---- The page's command

    void setLocalRetention(const JsRequestContext& context, const Json::Value& request);

private:
    CChannelCache& channelCache_;
};
