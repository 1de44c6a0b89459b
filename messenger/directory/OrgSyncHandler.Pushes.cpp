#include "messenger/directory/OrgSyncHandler.h"

bool COrgSyncHandler::OnPush(int, const Json::Value&) {
    return false;
}
