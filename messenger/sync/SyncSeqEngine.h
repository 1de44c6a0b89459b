// Keeps what is stored here in step with the server, by the numbers that the server gives to its changes.
// Each stream (SyncSeqRecords.h) has a cursor in its store: the last change that was applied.
//
// HI agrees with the server on the domains; the others go the ordinary way of their handlers. From then on a
// stream is brought up to date by a flow: it reads the cursor, fetches the changes after it page by page, and
// where that isn't possible, the whole stream anew. A push that follows the cursor is applied at once; one
// that doesn't, waits a little or leads to a flow.
//
// What fails is tried again after a growing pause, as long as the connection stands. A lost one ends
// everything that was under way: completions get Dropped, and nothing more is written.
//
// The bridge owns it. UI thread; the stores are used on their lanes.
//
// A topic a file: SyncSeqEngine.cpp (connection, and a flow from its start to its end), .Diff.cpp,
// .Snapshot.cpp, .Fallback.cpp, .Pushes.cpp, .Rooms.cpp (all rooms together), .Heads.cpp (the regular check,
// delayed checks, and who hears of changes).
#pragma once

#include <json/value.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "messenger/net/RequestRouter.h"
#include "messenger/sync/ISyncSeqAdapter.h"
#include "messenger/sync/SyncSeqRecords.h"
#include "messenger/sync/SyncSeqTransaction.h"
#include "platform/RetryTimer.h"
#include "platform/Timer.h"
#include "platform/UiThread.h"

// What becomes of a push that the engine has taken. Exactly one is called, unless the server will send the
// same change again in a page.
struct SyncPushCallbacks {
    std::function<void()> deliver;  // it goes the ordinary way, now
    std::function<void()> applied;  // the engine has stored it
    std::function<void()> covered;  // the store had it already
};

class CSyncSeqEngine {
public:
    using AdapterFinder = std::function<const ISyncSeqAdapter*(const std::string& domain)>;
    // May be called before the function that takes it returns.
    using Completion = std::function<void(SyncSeqResult)>;

    // The router must outlive it.
    explicit CSyncSeqEngine(CRequestRouter& router, AdapterFinder findAdapter = FindSyncSeqAdapter);

    // ---- Once, before the first login

    // Fetches a whole domain the ordinary way, for when the server stops numbering it.
    using LegacyRefetch = std::function<void(std::function<void(bool ok)> done)>;
    void SetLegacyRefetch(const std::string& domain, LegacyRefetch refetch) {
        legacyRefetch_[domain] = std::move(refetch);
    }

    // After each page or push that changed something.
    void SetOnApplied(std::function<void(const std::string& domain, const SyncSeqAfter& after)> onApplied) {
        onApplied_ = std::move(onApplied);
    }
    // After work that the engine began by itself, at most every 300 ms: whoever shows the domain reads it
    // anew.
    void SetOnDomainChanged(std::function<void(const std::string& domain)> onDomainChanged) {
        onDomainChanged_ = std::move(onDomainChanged);
    }
    // All rooms are up to date, after an earlier comparison of all of them had failed.
    void SetOnRoomsRecovered(std::function<void()> onRoomsRecovered) {
        onRoomsRecovered_ = std::move(onRoomsRecovered);
    }

    // ---- The connection

    Json::Value BuildHiOffer() const;               // HI's "syncSeq", null for none
    void OnHiResponse(const Json::Value& syncSeq);  // and the answer to it
    void OnDisconnected();
    void OnResumeFromSleep();

    bool IsNegotiated(const std::string& domain) const { return negotiated_.contains(domain); }
    bool IsActive() const { return !negotiated_.empty(); }
    SyncGeneration Generation() const { return SyncGeneration(generation_); }

    // ---- Bringing up to date

    // A domain or one stream. While it is under way already, it runs once more afterwards.
    void Reconcile(const std::string& domainOrStream, Completion done = {}) {
        ReconcileStream(domainOrStream, Origin::Requested, std::move(done));
    }
    // Every room that the server knows.
    void ReconcileRooms(Completion done = {}) {
        RequestRoomsRound(Origin::Requested, RoundScope::EveryRoom, std::move(done));
    }
    // Whatever the server says is behind: the regular check, now.
    void RunHeadsRound();

    // Whether all of a stream is on its way: the store may have nothing of it yet.
    bool IsFetchedAnew(const std::string& stream) const;

    // ---- Pushes

    // False for a push without usable envelopes: the caller delivers it at once.
    bool HandlePush(int pushCode, const Json::Value& body, SyncPushCallbacks callbacks);

    // The "syncSeq" of a reply to something that the user sent: the change should come back as a push; when
    // it doesn't, it is fetched.
    enum class Envelopes { First, All };
    void CheckAfterSend(const Json::Value& syncSeq, Envelopes which);
    // After a change that has met with somebody else's: fetches what hasn't come of the room.
    void CheckRoom(const std::string& channelCode) {
        ScheduleCheck(MakeStreamKey("room", channelCode), When::Now);
    }
    // After each change that the user has made in a room: a page that the server took before may be on its
    // way and set it back, so whatever is being fetched is fetched once more.
    void OnOwnChange(const std::string& channelCode);

    // ---- For domains that go the ordinary way now: whether the engine kept them last, and the ordinary way
    // must therefore fetch everything once.

    void CheckIncrementalTrace(const std::string& domain, std::function<void(bool found)> done);
    void ClearIncrementalTrace(const std::string& domain);  // it has

private:
    enum class Origin {
        Scheduled,  // by the engine: whoever shows the domain must be told
        Requested   // by a caller, who knows what to do then
    };

    struct PushedChange;
    using ChangePtr = std::shared_ptr<const PushedChange>;
    struct PendingPush;
    using PushPtr = std::shared_ptr<PendingPush>;

    // ---- Flows

    enum class FlowOutcome {
        Done,            // up to date
        Refetch,         // the cursor is of no use any more
        IncrementalOff,  // the server has stopped numbering the domain
        Fail,
        Inactive,           // the user isn't in the room
        MembershipChanged,  // as Refetch, but for a room the list of rooms comes first
    };

    struct Flow {
        const ISyncSeqAdapter* adapter = nullptr;
        std::string stream;
        std::string room;  // empty for a stream that is no room's
        SyncGeneration generation;
        Origin origin = Origin::Scheduled;
        std::vector<Completion> callbacks = {};
        // The server sends their changes again in a page. When it doesn't, they go the ordinary way.
        std::vector<PushPtr> awaitedPushes = {};
        // What went the ordinary way because the server took too long, by generation and first number: nobody
        // hears of it again, and the whole stream anew may lack it.
        std::map<std::pair<std::string, int64_t>, ChangePtr> delivered = {};

        bool changed = false;  // what is stored
        bool membershipChecked = false;
        int cursorReads = 0;

        // The position in the stream, and the pages fetched from there.
        struct Cursor {
            std::string gen = {};
            int64_t seq = 0;
            std::string mrv = {};
            bool live = false;  // the stored row says so already
            std::string token = {};
            bool tokenRetried = false;
            int pages = 0;
        } cursor = {};

        // While the store takes a page or a whole stream, the diff page after it is on its way, and never
        // more than that: its answer (null without one) waits here until the store is through.
        bool isStoring = false;
        std::optional<Json::Value> nextDiff = {};

        // The whole stream anew.
        struct Refetch {
            std::string resetId = {};
            int starts = 0;
            int pages = 0;
            std::string token = {};  // of the next page
            std::shared_ptr<SyncSeqSnapshot> snapshot = {};
        } refetch = {};
    };
    using FlowPtr = std::shared_ptr<Flow>;

    // What a push brings to one stream, for the store's thread.
    struct PushedChange {
        const ISyncSeqAdapter& adapter;
        int code;
        Json::Value body;
        SyncSeqEnvelope envelope;
        std::string stream;
        std::string itemKey;  // empty when it brings more than one change
        SyncGeneration generation;
    };
    struct PendingPush {
        ChangePtr change;
        SyncPushCallbacks callbacks;
        size_t size = 0;  // of the body as text, once it has been in the gap buffer
    };

    struct StreamSlot {
        FlowPtr flow;  // null while none runs

        bool rerun = false;                      // was asked for meanwhile
        Origin rerunOrigin = Origin::Scheduled;  // Requested as soon as one of those was
        std::vector<Completion> rerunCallbacks;

        std::vector<PushPtr> held;             // until the flow has ended
        std::unique_ptr<Timer> patience;       // with a server that doesn't answer the flow
        std::map<int64_t, PushPtr> gapBuffer;  // by `from`: until the one before has come, or a flow starts
        size_t gapBytes = 0;
        std::unique_ptr<Timer> check;  // waits until a flow starts by itself

        // How far the server's answers have brought the store, or are about to: a number after its
        // generation.
        std::pair<std::string, int64_t> answered;
    };

    void ResetGeneration(const char* reason);
    std::set<std::string> ReadNegotiatedDomains(const Json::Value& syncSeq) const;

    void ReconcileStream(const std::string& domainOrStream, Origin origin, Completion done);
    void StartFlow(const std::string& stream, Origin origin, Completion done = {});
    void CreateFlow(const ISyncSeqAdapter& adapter, const std::string& stream, Origin origin,
                    std::vector<Completion> callbacks);
    // What any answer that a flow has waited for asks first.
    bool IsFlowCurrent(const FlowPtr& flow) const;
    void OnFlowStep(const FlowPtr& flow, FlowOutcome outcome);
    void MarkLive(const FlowPtr& flow);
    void MarkDisabled(const FlowPtr& flow);
    // Calls others, who may do anything: no reference into `streams_` outlives it.
    void FinishFlow(const FlowPtr& flow, SyncSeqResult result);

    // Runs the body in a transaction on the lane of the flow's store. The completion comes also when the flow
    // has ended meanwhile.
    void Write(const FlowPtr& flow, std::function<bool(Database& store)> body,
               std::function<void(bool written)> completion);

    struct RowRead {
        bool ok = false;
        std::optional<SyncStreamRow> row = {};  // none: the stream has no cursor
    };
    static RowRead ReadRow(const ISyncSeqAdapter& adapter, const std::string& stream);  // on its lane
    void ReadCursorRow(const ISyncSeqAdapter& adapter, const std::string& stream,
                       std::function<void(const RowRead& read)> onRead);

    // What both kinds of pages ask for.
    static Json::Value MakePageRequest(const Flow& flow);
    static constexpr int kMaxPages = 10000;  // in a row, against a server that never comes to an end

    // ---- Diff pages (.Diff.cpp)

    struct DiffPage {
        std::string gen;
        int64_t after;  // where the cursor was
        int64_t coveredTo;
        unsigned received;
        Json::Value events;  // until it is stored
        bool hasMore;
        std::string token;
        bool membershipChanged;  // the last one before that
        // By storing it:
        unsigned applied = 0;
        SyncSeqAfter changes = {};
    };

    void ReadCursor(const FlowPtr& flow);
    void OnCursorRead(const FlowPtr& flow, const RowRead& read);
    void SendDiff(const FlowPtr& flow);
    void TakeNextDiff(const FlowPtr& flow);  // unless it hasn't come, or the store isn't through
    void OnDiffResponse(const FlowPtr& flow, Json::Value reply);
    void OnDiffError(const FlowPtr& flow, int errorCode);
    // For the log; empty when the page can be used.
    static QString FindDiffFault(const Flow& flow, const Json::Value& reply);
    static bool StoreDiffPage(Database& store, const Flow& flow, DiffPage& page);
    void OnDiffApplied(const FlowPtr& flow, const DiffPage& page);

    // ---- The whole stream anew (.Snapshot.cpp)
    void StartRefetch(const FlowPtr& flow);
    void StartSnapshot(const FlowPtr& flow);
    void SendSnapshot(const FlowPtr& flow);
    void OnSnapshotResponse(const FlowPtr& flow, Json::Value reply);
    void OnSnapshotError(const FlowPtr& flow, int errorCode);
    static QString FindSnapshotFault(const Flow& flow, const Json::Value& reply);
    void CommitSnapshot(const FlowPtr& flow);
    static bool StoreSnapshot(Database& store, const Flow& flow, const SyncSeqSnapshot& snapshot,
                              const std::vector<ChangePtr>& newer, SyncSeqAfter& changes);
    void OnSnapshotCommitted(const FlowPtr& flow, const QString& summary);

    // ---- What takes a flow off its way (.Fallback.cpp)
    void OnIncrementalDisabled(const FlowPtr& flow);
    static void TakePushes(StreamSlot& slot, std::vector<PushPtr>& pushes);
    // Other than the given one. `stopped` takes the completions of all who wait.
    static void StopOtherFlow(StreamSlot& slot, const FlowPtr& flow, std::vector<Completion>& stopped);
    void RunLegacyRefetch(const FlowPtr& flow);
    void OnLegacyRefetchDone(const FlowPtr& flow, bool ok);

    void FetchAnewAfterCutOffRepairs();

    void OnMembershipChanged(const FlowPtr& flow);
    void OnRoomListAfterMinus52(const FlowPtr& flow, SyncSeqResult result);
    void OnMembershipRead(const FlowPtr& flow, OwnMembership membership);
    void ReturnToRoom(const FlowPtr& flow);
    void MarkInactive(const FlowPtr& flow);

    // ---- Pushes (.Pushes.cpp)

    // Whoever is told may stumble over a push: the stream must be brought up to date all the same.
    static void Tell(const std::function<void()>& callback);

    enum class PushVerdict {
        Unreadable,  // the store or the cursor
        Covered,     // the store has it already
        Applied,
        RolledBack,   // couldn't be applied, or not before the connection ended
        Gap,          // something before it is missing
        Undecidable,  // ask the server
        UnknownRoom,
        NotReady,  // the store lacks what it builds on
    };
    struct PushJudge {
        PushVerdict verdict = PushVerdict::Unreadable;
        std::optional<SyncStreamRow> cursor = {};
        SyncSeqAfter after = {};
    };

    bool OwnsPush(int pushCode, const Json::Value& body, const SyncSeqEnvelope& envelope) const;
    void HoldOrJudgePush(const PushPtr& push);
    // For the flow, but not much longer than an answer takes.
    void LimitWaiting(const std::string& stream);
    void DeliverWaitingPushes(const std::string& stream);  // nothing without a flow
    // The line may lag behind the answers, after sleep for instance. What they have brought since is newer
    // than such a push, and the ordinary way would set it back: only the pages hear of it.
    bool IsOvertaken(const SyncSeqEnvelope& envelope) const;
    void Deliver(const PushPtr& push);
    void JudgePush(const PushPtr& push);
    static PushJudge JudgePushJob(const PushedChange& change);
    static bool ApplyPushTxn(Database& store, const PushedChange& change, SyncSeqAfter& after);
    void OnPushJudged(const PushPtr& push, const PushJudge& judge);

    enum class When { Now, Soon };  // after 1500 ms, together with what else comes until then
    // Until a flow, which starts at that time, fetches what the push brings.
    void HoldGapPush(const PushPtr& push, When when);
    // After the stream has come up to `seq`.
    void ReleaseGapPushes(const std::string& stream, const std::string& gen, int64_t seq);
    static void ClearGapBuffer(StreamSlot& slot);

    void OnSendAckCursorRead(const SyncSeqEnvelope& envelope, const RowRead& read);

    // ---- All rooms together (.Rooms.cpp)

    enum class RoundScope {
        TouchedRooms,  // by the list of rooms
        EveryRoom,     // that the server says is behind, too
    };
    struct RoomsRound {
        Origin origin;
        RoundScope scope;
        std::vector<Completion> callbacks;
        std::vector<std::string> queue = {};  // may repeat a room
        size_t next = 0;                      // in the queue
        std::set<std::string> done = {};      // started in this round
        int inFlight = 0;
        bool ok = true;
    };
    using RoundPtr = std::shared_ptr<RoomsRound>;

    void RequestRoomsRound(Origin origin, RoundScope scope, Completion done = {});
    void StartRoomsRound(Origin origin, RoundScope scope, std::vector<Completion> callbacks);
    void SendRoomsDiscover(const RoundPtr& round, const std::vector<SyncStreamRow>& cursors);
    void OnRoomsDiscoverResponse(const RoundPtr& round, unsigned asked, const Json::Value& reply);
    // Starts the next rooms; ends the round when there is nothing left of it.
    void PumpRoomsRound(const RoundPtr& round);
    void FinishRoomsRound(const RoundPtr& round, SyncSeqResult result);

    // ---- The regular check, delayed ones, and who hears of changes (.Heads.cpp)

    // Asks about all domains that one request can ask about.
    struct HeadsCheck {
        std::vector<const ISyncSeqAdapter*> adapters;
        std::map<std::string, RowRead> cursors = {};  // by domain
        std::set<std::string> asked = {};
        std::set<std::string> behind = {};
    };
    using HeadsCheckPtr = std::shared_ptr<HeadsCheck>;

    void ScheduleHeadsRound();
    void SendHeads(const HeadsCheckPtr& check);
    void OnHeadsResponse(HeadsCheck& check, const Json::Value& reply);
    void OnHeadsFailed(const HeadsCheck& check);
    // The server's view of a cursor, as both checks send it.
    static Json::Value DescribeCursor(const SyncStreamRow& cursor);
    void ReconcileDomainsInOrder(const std::set<std::string>& domains);
    // Of a stream, or of all rooms by the name "room". After a failure the next check comes soon.
    void NoteResult(const std::string& domainOrStream, SyncSeqResult result);

    void ScheduleCheck(const std::string& stream, When when);
    void NotifyApplied(const std::string& domain, const SyncSeqAfter& after);
    void NotifyDomainChanged(const std::string& domain);
    void TellChangedDomains();

    CRequestRouter& router_;
    AdapterFinder findAdapter_;
    std::map<std::string, LegacyRefetch> legacyRefetch_;
    std::function<void(const std::string&, const SyncSeqAfter&)> onApplied_;
    std::function<void(const std::string&)> onDomainChanged_;
    std::function<void()> onRoomsRecovered_;

    // Counts connections, made and lost. The stores' threads read it.
    std::shared_ptr<std::atomic<uint64_t>> generation_ = std::make_shared<std::atomic<uint64_t>>(0);

    // Belongs to the connection:
    std::set<std::string> negotiated_;
    std::map<std::string, StreamSlot> streams_;
    std::set<std::string> touchedRooms_;  // by the list of rooms, not reconciled yet
    std::set<std::string> changedDomains_;
    std::set<std::string> failed_;  // when last tried: streams, and "room" for all rooms

    RoundPtr roomsRound_;  // null while none runs
    // Another round was asked for meanwhile:
    bool roomsRerun_ = false;
    Origin roomsRerunOrigin_ = Origin::Scheduled;
    RoundScope roomsRerunScope_ = RoundScope::TouchedRooms;
    std::vector<Completion> roomsWaiters_;

    Timer headsTimer_{[this] {
        RunHeadsRound();
        ScheduleHeadsRound();
    }};
    RetryTimer retryTimer_{[this] { RunHeadsRound(); }};
    Timer notifyTimer_{[this] { TellChangedDomains(); }};

    UiAnchor anchor_;
};
