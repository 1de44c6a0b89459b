// Which chats of a room a user may see: those sent while they were a member. Whoever has no member row in the
// room sees all of them.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "messenger/store/ChatRecords.h"

class CChatDB;

struct MembershipWindow {
    std::optional<MemberRow> member;

    bool Contains(int64_t sendDate) const {
        return !member || (sendDate >= member->registDate &&
                           (member->unregistDate <= 0 || sendDate < member->unregistDate));
    }
};

// The same as a condition on rows of `chats`, to follow a WHERE with others: " AND (...)". `channel` and
// `user` are the placeholders that hold the room's code and the user's id ("?1"); an empty id lets every chat
// pass.
std::string MembershipWindowClause(std::string_view channel, std::string_view user);

// The windows of one user, each read once while a batch of chats is written. Not to be kept beyond the batch.
class MembershipWindowCache {
public:
    MembershipWindowCache(CChatDB& store, std::string_view userId) : store_(store), userId_(userId) {}

    // Whether a chat may be stored; always without a user id.
    bool Admits(std::string_view channelCode, int64_t sendDate);

private:
    CChatDB& store_;
    const std::string userId_;
    std::map<std::string, MembershipWindow, std::less<>> windows_;
};
