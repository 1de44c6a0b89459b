#include "messenger/projects/ProjectRequests.h"

#include <memory>

#include "messenger/common/Json.h"
#include "messenger/store/StoreJson.h"

void CProjectEventsResponse::Parse(Json::Value&& body) {
    SyncPage::Parse(body);
    events = std::make_shared<Json::Value>(TakeList(body, "events"));
    cursor = JsonNumberMember(body, "lastEventId");
    hasMore = JsonGetBool(body, "hasMore");
}
