// Finding things again: the chats that mention the user, one search over everything, and the palette. It
// answers out of assist.db, and has the indexer keep that in step: soon after each change of a chat or a
// note, a step at a time.
//
// Everything here belongs to a session, which begins with each connection. Pages name the session that they
// know; one that is over gets no answers any more, only a refusal.
//
// The bridge owns it. UI thread; the work runs on the Assist lane.
#pragma once

#include "messenger/channels/ChannelCache.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/page/ICommandHandler.h"

class CMentionHandler final : public ICommandHandler {
public:
    // Both must outlive it.
    CMentionHandler(CUserDirectory& userDirectory, CChannelCache& channelCache)
        : userDirectory_(userDirectory), channelCache_(channelCache) {}

    // The line is up, and somebody is signed in over it.
    void OnLoggedIn();

    // ---- The pages' commands: mentions

    void OnMentionCandidates(const JsRequestContext& context, const Json::Value& request);
    void OnMentionList(const JsRequestContext& context, const Json::Value& request);
    void OnMentionCount(const JsRequestContext& context, const Json::Value& request);
    void OnMentionMarkReviewed(const JsRequestContext& context, const Json::Value& request);
    void OnMentionMarkAllReviewed(const JsRequestContext& context, const Json::Value& request);
    void OnMentionOpenSource(const JsRequestContext& context, const Json::Value& request);

    // ---- Search and palette

    void OnPaletteCapabilities(const JsRequestContext& context, const Json::Value& request);
    void OnSearchQuery(const JsRequestContext& context, const Json::Value& request);
    void OnSearchCancel(const JsRequestContext& context, const Json::Value& request);
    void OnPaletteQuery(const JsRequestContext& context, const Json::Value& request);

private:
    CUserDirectory& userDirectory_;
    CChannelCache& channelCache_;
};
