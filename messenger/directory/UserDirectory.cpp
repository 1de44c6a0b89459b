#include "messenger/directory/UserDirectory.h"

void CUserDirectory::Clear() {
    entries_.clear();
    ++revision_;
}

const UserEntry* CUserDirectory::FindUser(std::string_view userId) const {
    const auto entry = entries_.find(userId);
    return entry == entries_.end() ? nullptr : &entry->second;
}
