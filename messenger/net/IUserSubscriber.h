// Who sends the presence subscriptions: the directory handler. UI thread.
#pragma once

#include <json/value.h>

class IUserSubscriber {
public:
    virtual ~IUserSubscriber() = default;

    // Subscribes all these users by one request. False when it sent nothing.
    virtual bool OnUserEvent(const Json::Value& userIds) = 0;
};
