#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/directory/UserSearch.h"
#include "messenger/net/SubscribeMgr.h"

namespace {

// The page shows the presence of whom it lists.
void SubscribeNewcomers(const Json::Value& userIds) {
    CSubscribeMgr& subscriptions = CSubscribeMgr::GetInstance();
    Json::Value newcomers(Json::arrayValue);
    for (const Json::Value& userId : userIds) {
        if (!subscriptions.IsSubscribed(Utf8StringToCString(userId.asString()))) newcomers.append(userId);
    }
    if (!newcomers.empty()) subscriptions.AddBatch(newcomers, Subscribe::Now);
}

}  // namespace

// A page that searches too early, or for nothing, expects no answer.
void COrgSyncHandler::searchUsers(const Json::Value& request) {
    if (!orgLoaded_ || directory_.IsEmpty() || JsonGetString(request, "keyword").empty()) return;
    const UserSearchResult result = SearchUsers(directory_, request);
    SubscribeNewcomers(result.userIds);
    bridge_->ResolveRaw("_searchUsersResolve", result.json);
}
