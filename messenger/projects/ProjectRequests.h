// What the project service asks the server, and what it gets. Any thread.
#pragma once

#include <json/value.h>

#include "messenger/net/HttpResponse.h"
#include "messenger/sync/OrdinarySync.h"

// A page of one of the four streams of events: projects, issues, threads and the calendar.
struct CProjectEventsResponse : SyncPage {
    void Parse(Json::Value&& body);
};

// The server has done what it was asked. A web page that comes in its place, with status 200, doesn't say so.
inline bool IsSuccess(const CHttpResponse& reply) {
    return reply.IsOk() && reply.body.isObject();
}
