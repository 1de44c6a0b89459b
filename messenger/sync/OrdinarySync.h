// Brings a box up to date the ordinary way, the user's notes or the issues of his projects, say: a run asks
// for what has happened to it since the store's cursor, page after page. The cursor moves with each
// page, in the same transaction: a run that breaks off goes on where it was, after a pause when nobody begins
// one before. So does one during which the box changes all the time: whoever waits gets what is there.
//
// The box's handler owns it. UI thread; pages are stored on the lane of the store.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "messenger/net/KelResponses.h"
#include "messenger/net/ResponseHandlers.h"
#include "messenger/store/Database.h"
#include "platform/RetryTimer.h"
#include "platform/UiThread.h"

// What the server sends of a box. Each kind has a record of its own, which fills this.
struct SyncPage : CKelResponseBase {
    std::shared_ptr<const Json::Value> events = std::make_shared<Json::Value>(Json::arrayValue);
    int64_t cursor = 0;  // behind the page, 0 when it doesn't say
    bool hasMore = false;

protected:
    // Out of the reply. A server with nothing new may leave a list out. Anything else in its place is a reply
    // that can't be read: to go on behind it would mean that its events never come.
    Json::Value TakeList(Json::Value& body, const char* member);
};

class OrdinarySync {
public:
    using Done = std::function<void(bool isComplete)>;

    enum class Receive { Changes, AllAnew, Push };  // since the cursor; from the beginning on; by itself

    // What is left to do on the UI thread, once a page is stored. No value: it can't be.
    using Stored = std::optional<std::function<void()>>;

    struct Box {
        std::string name;  // of the store's cursor
        DBQueue::Lane lane;
        std::function<Database*()> store;  // on the lane; null while it isn't open
        std::function<void(int64_t cursor, ResponseCallback<SyncPage> onPage, ErrorCallback onError)> request;
        // On the lane, in the transaction that moves the cursor.
        std::function<Stored(Database& store, const Json::Value& events, Receive receive)> apply;
        // After a run that the program has begun by itself: the pages should read the box anew.
        std::function<void(bool isComplete)> onEnd;
        int maxPages = std::numeric_limits<int>::max();  // in a run
    };
    explicit OrdinarySync(Box box) : box_(std::move(box)) {}

    // From the cursor on, for the program itself or for who waits for `done`. Joins the run that is under
    // way.
    void Run(Done done = {});

    // Everything once more, from the beginning; nothing is deleted. Refused while one is under way.
    void Repair(Done done);

    // The box has changed by another way, and a page that the server took before that may be on its way: it
    // would bring back what is deleted. The run that is under way brings the change again.
    void OnChanged() {
        asksOnceMore_ = true;
        ++changes_;
    }
    // Grows with every change that comes, also by a page: whoever asks the server for a part of the box in
    // another way sees by it whether the answer may be outdated.
    int GetChangeCount() const { return changes_; }

    // A change that the box can apply like an event of a page. `done` follows when it is stored, or when a
    // run was begun to bring it, unless the session has ended.
    void TakePush(UiAnchor::Target session, const Json::Value& event, std::function<void()> done);

    // Ends the run. Nothing is repeated until the next connection, which begins anew.
    void OnConnectionLost();

    // The session has ended: nobody waits any more.
    void Reset();

private:
    void Begin(Receive receive);
    void RequestPage(int64_t cursor);
    void StorePage(int64_t cursor, const SyncPage& page);
    void GoOn(int64_t cursor, const SyncPage& page);
    void End(const char* fault = nullptr);  // for the log; none when all has come

    const Box box_;

    // Null while none is under way. What comes for one that has ended is dropped: the next asks for it again.
    std::unique_ptr<UiAnchor> run_;
    Receive receive_ = Receive::Changes;
    bool isOfRepair_ = false;
    bool asksOnceMore_ = false;
    int changes_ = 0;
    bool tellsPages_ = false;  // by onEnd
    int pages_ = 0;
    int repeats_ = 0;  // for changes that came meanwhile
    std::vector<Done> waiting_;
    RetryTimer repetition_{[this] { Run(); }};

    UiAnchor anchor_;
};
