// Goes through the rooms whose stored member list can't be trusted, one after the other, and brings each in
// line with the server's list. Such a room carries a mark in the store until that has been done, or can't be.
// What has failed is tried again, twice.
//
// CChannelSyncHandler owns it, and ends it with the session. UI thread.
#pragma once

#include <json/value.h>

#include <functional>
#include <memory>
#include <string>

#include "messenger/channels/ChannelCache.h"
#include "messenger/net/RequestRouter.h"
#include "platform/Timer.h"
#include "platform/UiThread.h"

class RosterFill {
public:
    // The cache must outlive it. The callback tells, at the end of a run, that rooms there have other members
    // now.
    RosterFill(CChannelCache& channelCache, std::function<void()> onMembersChanged)
        : channelCache_(channelCache), onMembersChanged_(std::move(onMembersChanged)) {}

    // Begins anew. AllGroups: marks every group first.
    enum class Scope { MarkedRooms, AllGroups };
    void Start(CRequestRouter& router, Scope scope);

    // Ends the run and its further tries.
    void End();

private:
    struct Run;
    using RunPtr = std::shared_ptr<Run>;

    void BeginRun(Scope scope);
    void TakeNextRoom(const RunPtr& run);
    void FetchMembers(const RunPtr& run, const std::string& channelCode);
    void OnMembers(const RunPtr& run, const std::string& channelCode, const Json::Value& reply);
    void Skip(const RunPtr& run, const std::string& channelCode, const QString& reason, const QString& mark);
    void Finish(const Run& run);  // at its end, or when it has been superseded

    CChannelCache& channelCache_;
    std::function<void()> onMembersChanged_;
    CRequestRouter* router_ = nullptr;

    RunPtr run_;  // null while none runs
    int retries_ = 0;
    Timer retryTimer_{[this] { BeginRun(Scope::MarkedRooms); }};
    UiAnchor anchor_;
};
