#include "messenger/store/MembershipWindow.h"

#include "messenger/store/ChatDB.h"

std::string MembershipWindowClause(std::string_view channel, std::string_view user) {
    // COALESCE also keeps the query planner from answering the condition with the index on send dates, which
    // would cost every page a sort.
    const std::string member = std::string(" FROM channelMembers WHERE channelCode=")
                                   .append(channel)
                                   .append(" AND userId=NULLIF(")
                                   .append(user)
                                   .append(",'')),");
    return " AND (COALESCE(sendDate,0) >= COALESCE((SELECT registDate" + member +
           "0) AND COALESCE(sendDate,0) < COALESCE((SELECT NULLIF(unregistDate,0)" + member +
           "9223372036854775807))";
}

bool MembershipWindowCache::Admits(std::string_view channelCode, int64_t sendDate) {
    if (userId_.empty() || channelCode.empty()) return true;
    auto window = windows_.find(channelCode);
    if (window == windows_.end()) {
        window = windows_
                     .emplace(channelCode,
                              store_.GetMemberWindow(channelCode, userId_).value_or(MembershipWindow()))
                     .first;
    }
    return window->second.Contains(sendDate);
}

std::optional<MembershipWindow> CChatDB::GetMemberWindow(std::string_view channelCode,
                                                         std::string_view userId) {
    SqlStatement query =
        Prepare("SELECT registDate, unregistDate FROM channelMembers WHERE channelCode=? AND userId=?");
    if (query.BindAll(channelCode, userId).NextRow()) return {{{{query.GetInt64(0), query.GetInt64(1)}}}};
    return query.IsComplete() ? std::optional(MembershipWindow()) : std::nullopt;
}
