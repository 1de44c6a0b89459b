#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/directory/UserSearch.h"

// A page that searches too early, or for nothing, expects no answer.
void COrgSyncHandler::searchUsers(const JsRequestContext& context, const Json::Value& request) {
    if (!orgLoaded_ || directory_.IsEmpty() || JsonGetString(request, "keyword").empty()) return;
    const UserSearchResult result = SearchUsers(directory_, request);
    SubscribeNewcomers(result.userIds);
    bridge_->ResolveRaw(context, result.json);
}
