// The way into the store for chats from the server. One for each batch, in the caller's transaction: it
// prepares its statements once, and looks once how long the user has been a member of each room.
//
// A chat that comes again replaces the stored one, but a deleted one stays so, also when the user has deleted
// it on this machine alone. A stored disappearing chat can't be turned into an ordinary one either, and keeps
// the contents that a copy withholds.
#pragma once

#include <json/value.h>

#include <optional>
#include <set>
#include <string_view>

#include "messenger/store/ChatDB.h"

class ChatUpsert {
public:
    ChatUpsert(CChatDB& store, std::string_view userId);

    // Whether the chat was written. Passed over are chats that the user may not see (with a user id) or has
    // deleted here, chats without a code, and disappearing chats that have been deleted: those are erased. A
    // failure counts in the batch token.
    bool Write(const Json::Value& chat);

private:
    void Bind(SqlStatement& statement, const Json::Value& chat);

    CChatDB& store_;
    MembershipWindowCache windows_;
    const std::set<ChatKey> deletedHere_;
    SqlStatement insert_;
    SqlStatement replace_;
};

// What a chat object says in "burn".
CChatDB::BurnDeadlines BurnDeadlinesFromJson(const Json::Value& chat);

// The deadlines of a disappearing chat as its columns hold them: NULL where there is none. `skew` is how far
// the server's clock is ahead of this machine's, and unknown without the server's time.
struct BurnColumns {
    explicit BurnColumns(const CChatDB::BurnDeadlines& deadlines);

    bool HasDeadline() const { return hard || room || expire; }

    std::optional<int64_t> hard, room, expire, skew;
};
