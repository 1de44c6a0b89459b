#include "messenger/sync/ISyncSeqAdapter.h"

const std::vector<std::string>& SyncSeqKnownDomains() {
    static const std::vector<std::string> domains = {"msg", "noti", "room", "uch", "sentread"};
    return domains;
}

// No domain has an adapter yet, so that all go the ordinary way.
const ISyncSeqAdapter* FindSyncSeqAdapter(const std::string&) {
    return nullptr;
}
