// What the project service asks the server, and what it gets. Any thread.
#pragma once

#include <json/value.h>

#include "messenger/sync/OrdinarySync.h"

// A page of one of the four streams of events: projects, issues, threads and the calendar.
struct CProjectEventsResponse : SyncPage {
    void Parse(Json::Value&& body);
};
