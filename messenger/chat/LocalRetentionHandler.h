// How long this machine keeps the user's chats, notes and notifications. The page hands over the policy, the
// user's own or the company's; whatever is older leaves the stores here, and nowhere else. It happens after
// each synchronisation, every full hour, after a wake and when the policy has changed, and never before the
// server has sent what this machine lacked.
//
// The bridge owns it. UI thread; the deletes are jobs on the stores' own lanes.
//
// A topic a file: LocalRetentionHandler.cpp (the policy in force, and when it is applied), .Runs.cpp (one
// clean-up after the other).
#pragma once

#include <QStringList>
#include <memory>

#include "messenger/channels/ChannelCache.h"
#include "messenger/chat/RetentionPolicy.h"
#include "messenger/net/KelResponses.h"
#include "messenger/page/ICommandHandler.h"
#include "platform/Timer.h"

struct RunJob;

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

    // Every answer resolves the request; a refusal says why in "errorMsg", and keeps everything from then on.
    void setLocalRetention(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    void ReplySetLocalRetention(const JsRequestContext& context, const QString& error = {}) const;

    void ArmHourlyTimer();
    void Trigger(RetentionDomains domains, const QString& reason);
    // Those of them that the policy limits and that are synchronised.
    RetentionDomains SelectDomains(RetentionDomains domains) const;

    // ---- A run (.Runs.cpp): chats, notes, then notifications, a batch at a time
    void RequestServerTime(RetentionDomains domains, const QStringList& reasons);
    void OnServerTime(const CTimeResponse& reply);
    void ListRooms();
    void PurgeChats();
    void RefreshRooms();
    void PurgeNotes();
    void PurgeNotis();
    void FinishRun();
    // It has ended, or couldn't begin: what was asked for meanwhile is next.
    void ContinueRun();
    void NarrowRunningJob();

    CChannelCache& channelCache_;

    bool isSignedIn_ = false;
    bool isConnected_ = false;
    RetentionDomains ready_;       // synchronised since the connection began
    LocalRetentionPolicy policy_;  // in force; nobody's until the page has handed one over in this session

    std::shared_ptr<RunJob> run_;  // null while none runs
    RetentionDomains pendingDomains_;
    QStringList pendingReasons_;

    Timer hourlyTimer_{[this] {
        ArmHourlyTimer();
        Trigger(kAllRetentionDomains, "hourly");
    }};
};
