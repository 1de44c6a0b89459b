// Finding things again: the chats that mention the user, one search over everything, and the palette. It
// answers out of assist.db, and has the indexer keep that in step: soon after each change of a chat or a
// note, a step at a time.
//
// Everything here belongs to a session, which begins with each connection. Pages name the session that they
// know; one that is over gets no answers any more, only a refusal.
//
// The bridge owns it. UI thread; the work runs on the Assist lane.
//
// A topic a file: the session and its index in MentionHandler.cpp, the commands in .Mentions.cpp and
// .Search.cpp.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "messenger/channels/ChannelCache.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/mentions/LocalIndexer.h"
#include "messenger/mentions/LocalSearchProvider.h"
#include "messenger/mentions/MentionStore.h"
#include "messenger/page/ICommandHandler.h"
#include "platform/Timer.h"

class CMentionHandler final : public ICommandHandler {
public:
    // Both must outlive it.
    CMentionHandler(const CUserDirectory& userDirectory, const CChannelCache& channelCache)
        : userDirectory_(userDirectory), channelCache_(channelCache) {}
    ~CMentionHandler() override { OnReset(); }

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

protected:
    void OnReset() override;

private:
    struct Session {
        Session(const std::string& user, std::string name) : userId(user), generation(std::move(name)) {}

        const std::string userId;
        const std::string generation;  // names it to the pages
        CLocalIndexer indexer{userId};

        std::atomic<bool> isAlive = true;  // else its jobs have nothing to do; any thread

        bool isDraining = false;
        bool isRerunWanted = false;  // something has changed meanwhile
        Json::Value lastEvent;       // that the pages have had
    };

    // The session of the user who is signed in, made when there is none; null without a user.
    Session* CreateSession();
    // False when the page has been refused: nobody is signed in, or it asks in an earlier session.
    bool CheckSession(const JsRequestContext& context, const Json::Value& request);
    void Reject(const JsRequestContext& context, const std::string& code, const QString& message);
    // Tells the page for which request and in which session.
    void ResolveWithSession(const JsRequestContext& context, const Json::Value& request, Json::Value answer);

    // Gives what the work returns on the Assist lane; null without stores. AskStores() then refuses the page.
    using Stores = CLocalSearchProvider::Stores;
    using Work = std::function<Json::Value(const Stores& stores, const Session& session)>;
    using Completion = std::function<void(Json::Value answer)>;
    void RunWithStores(Work work, Completion complete);
    void AskStores(const JsRequestContext& context, Work work, Completion complete);

    // ---- Keeping the index in step. A drain is a row of steps that ends when nothing is left to do.

    void InstallDirtyListeners();
    void ScheduleDrain();
    void RequestDrain();
    void PostDrainStep();
    void OnDrainStepDone(const CLocalIndexer::StepResult& result);
    void PushUnreadCount();
    // Unless the pages know it.
    void PushMentionChanged(const Json::Value& unreadCount);

    // ---- Mentions

    Json::Value GetRoomMembers(const std::string& channelCode) const;
    void AddCandidates(Json::Value& answer, const Json::Value& members, const Json::Value& request) const;
    static Json::Value CountUnreviewed(const Stores& stores, const Session& session);
    // What the user has seen has changed: the answer and the other windows tell how much is left.
    void AnswerMark(const JsRequestContext& context, const Json::Value& request,
                    std::function<Json::Value(CMentionStore& mentions)> mark);

    // ---- Search

    // `complete` gets the provider's answer.
    using CancelFlag = std::shared_ptr<std::atomic<bool>>;
    void Search(const JsRequestContext& context, const SearchRequest& request, const CancelFlag& isCancelled,
                Completion complete);
    static void ReleaseIndexMemory();
    SearchCandidates SearchPeopleAndRooms(const SearchRequest& request) const;
    static PersonCandidate DescribePerson(const std::string& userId, const UserEntry& user);

    const CUserDirectory& userDirectory_;
    const CChannelCache& channelCache_;

    std::shared_ptr<Session> session_;
    Timer drainTimer_{[this] { RequestDrain(); }};     // when no change has come for a moment
    Timer drainCapTimer_{[this] { RequestDrain(); }};  // when they don't stop coming
    Timer countTimer_{[this] { PushUnreadCount(); }};

    std::map<std::string, std::weak_ptr<std::atomic<bool>>> runningSearches_;  // cancel flags by requestId
    int maxQueryGeneration_ = 0;
    Timer searchEndTimer_{[] { ReleaseIndexMemory(); }};
};
