#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/directory/UserSearch.h"

// A page that searches for nothing expects no answer.
void COrgSyncHandler::searchUsers(const JsRequestContext& context, const Json::Value& request) {
    if (JsonGetString(request, "keyword").empty()) return;
    if (!orgLoaded_ && !HasLine()) return RefuseOrgNotReady(context);  // nobody is coming
    if (!orgLoaded_) return earlyRequests_.push_back([=, this] { searchUsers(context, request); });
    const UserSearchResult result = SearchUsers(directory_, request);
    SubscribeNewcomers(result.userIds);
    bridge_->ResolveRaw(context, result.json);
}
