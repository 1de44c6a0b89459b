// Whose presence this session has subscribed to, so that each user is subscribed once and all of them again
// after a reconnect, when the server has forgotten them. It sends nothing itself. UI thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <set>

#include "messenger/net/IUserSubscriber.h"

enum class Subscribe { Now, Elsewhere };  // Elsewhere: the caller sees to it, the id is only recorded

class CSubscribeMgr {
public:
    static CSubscribeMgr& GetInstance();

    // Who sends the subscriptions; null: nobody, ids are only recorded.
    void SetSubscriber(IUserSubscriber* subscriber) { subscriber_ = subscriber; }

    // Somebody wants to see this user's presence. A user who is known already is not subscribed again.
    void AddRef(const QString& userId, Subscribe subscribe);

    // The same for an array of user ids, which are subscribed by one request, known ones included.
    void AddBatch(const Json::Value& userIds, Subscribe subscribe);

    // Subscribes everybody again, by requests of at most 2000 users.
    struct Resent {
        int users = 0;
        int batches = 0;
    };
    Resent ResendAll();

    // The session has ended.
    void Clear() { subscriptions_.clear(); }

    bool IsSubscribed(const QString& userId) const { return subscriptions_.contains(userId); }

private:
    void Request(const Json::Value& userIds);

    IUserSubscriber* subscriber_ = nullptr;
    std::set<QString> subscriptions_;  // user ids
};
