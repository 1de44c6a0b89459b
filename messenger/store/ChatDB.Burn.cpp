// Disappearing chats: what comes after them, and how they are erased. How they are stored is in
// ChatUpsert.cpp.
//
// burnHard, burnRoom and burnExpire are deadlines by the server's clock, NULL when not set; the earliest
// counts. burnSkew is how far that clock was ahead of this machine's when they came, and serves while the
// server's time isn't known. burnRedacted says that the server withholds the contents.

#include <algorithm>
#include <limits>

#include "messenger/common/ServerClock.h"
#include "messenger/store/ChatSql.h"
#include "messenger/store/ChatUpsert.h"
#include "messenger/store/GoneChats.h"
#include "platform/Clock.h"

namespace {

const std::string kIsLive = kIsBurnChatSql + " AND COALESCE(state, 0) <> -1";
const std::string kHasDeadline = "COALESCE(burnHard, burnRoom, burnExpire) IS NOT NULL";

// By this machine's clock; ?1 is how far the server's is ahead now.
const std::string kDeadline =
    "(MIN(COALESCE(burnHard, burnRoom, burnExpire), COALESCE(burnRoom, burnExpire, burnHard), "
    "COALESCE(burnExpire, burnHard, burnRoom)) - COALESCE(?1, burnSkew, 0))";

const std::string kErase =
    "UPDATE chats SET contents = '', additional = '', state = -1, localPath = NULL, burnHard = NULL, "
    "burnRoom = NULL, burnExpire = NULL, burnSkew = NULL, burnRedacted = 0 WHERE ";

constexpr char kMergeDeadlines[] = R"(
    UPDATE chats SET
        burnHard = MIN(COALESCE(?1, burnHard), COALESCE(burnHard, ?1)),
        burnRoom = MIN(COALESCE(?2, burnRoom), COALESCE(burnRoom, ?2)),
        burnExpire = MIN(COALESCE(?3, burnExpire), COALESCE(burnExpire, ?3)),
        burnSkew = COALESCE(?4, burnSkew)
    WHERE channelCode = ?5 AND chatCode = ?6 AND )";

std::optional<int64_t> GetPresentSkew() {
    return IsServerClockValid() ? std::optional(ServerNowMs() - UnixMs()) : std::nullopt;
}

}  // namespace

int64_t CChatDB::BurnDeadlines::GetEarliest() const {
    const BurnColumns columns(*this);
    if (!columns.HasDeadline()) return 0;
    constexpr int64_t kNever = std::numeric_limits<int64_t>::max() / 2;  // any skew can be taken from it
    const int64_t earliest = std::min({kNever, columns.hard.value_or(kNever), columns.room.value_or(kNever),
                                       columns.expire.value_or(kNever)});
    return IsServerClockValid() ? earliest : earliest - columns.skew.value_or(0);
}

bool CChatDB::RedactChat(std::string_view channelCode, std::string_view chatCode) {
    if (channelCode.empty() || chatCode.empty()) return false;
    static const std::string kEraseOne = kErase + "channelCode=? AND chatCode=? AND " + kIsBurnChatSql;
    if (Write(kEraseOne, channelCode, chatCode) <= 0) return false;
    NoteGoneChat(*this, channelCode, chatCode);
    RequestCheckpoint();
    CheckpointIfRequested();
    return true;
}

bool CChatDB::MergeBurnDeadlines(std::string_view channelCode, std::string_view chatCode,
                                 const BurnDeadlines& deadlines) {
    const BurnColumns columns(deadlines);
    if (channelCode.empty() || chatCode.empty() || !columns.HasDeadline()) return false;
    static const std::string kMerge = kMergeDeadlines + kIsLive;
    return Write(kMerge, columns.hard, columns.room, columns.expire, columns.skew, channelCode, chatCode) > 0;
}

bool CChatDB::RestoreBurnContents(std::string_view channelCode, std::string_view chatCode,
                                  std::string_view contents) {
    if (channelCode.empty() || chatCode.empty() || contents.empty()) return false;
    static const std::string kRestore =
        "UPDATE chats SET contents=?, burnRedacted=0 WHERE channelCode=? AND chatCode=? AND burnRedacted=1 "
        "AND " +
        kIsLive;
    return ExecBound(kRestore, contents, channelCode, chatCode) > 0;
}

std::optional<int64_t> CChatDB::GetChatType(std::string_view channelCode, std::string_view chatCode) {
    SqlStatement query = Prepare("SELECT chatType FROM chats WHERE channelCode=? AND chatCode=?");
    if (!query.BindAll(channelCode, chatCode).NextRow()) return {};
    return query.GetInt64(0);
}

// Both operations below run at every start or on a timer: without this index they would read every chat.
void CChatDB::IndexBurnDeadlines() {
    Exec("CREATE INDEX IF NOT EXISTS idx_chats_burn ON chats(chatType) WHERE " + kHasDeadline);
}

std::optional<std::vector<CChatDB::BurnKey>> CChatDB::PurgeExpiredBurnChats(
    const std::vector<ChatKey>& alsoExpired) {
    static const std::string kEraseExpired = kErase + kIsLive + " AND " + kHasDeadline + " AND " + kDeadline +
                                             " <= ?2 RETURNING channelCode, chatCode";
    std::vector<BurnKey> erased;
    const bool done = RunInTransaction([&] {
        const int token = GetBatchToken();
        for (const auto& [channelCode, chatCode] : alsoExpired) {
            MergeBurnDeadlines(channelCode, chatCode, {.expire = 1});
        }
        SqlStatement erase = Prepare(kEraseExpired);
        erase.BindAll(GetPresentSkew(), UnixMs());
        while (erase.NextRow()) {
            erased.push_back({std::string(erase.GetText(0)), std::string(erase.GetText(1))});
        }
        for (const BurnKey& chat : erased) NoteGoneChat(*this, chat.channelCode, chat.chatCode);
        return erase.IsComplete() && token == GetBatchToken();
    });
    if (!done) return {};
    if (!erased.empty()) RequestCheckpoint();
    CheckpointIfRequested();
    return erased;
}

int64_t CChatDB::GetNextBurnDeadline() {
    static const std::string kNext =
        "SELECT MIN(" + kDeadline + ") FROM chats WHERE " + kIsLive + " AND " + kHasDeadline;
    SqlStatement query = PrepareQuery(kNext);
    if (!query.BindAll(GetPresentSkew()).NextRow()) return 0;
    if (query.IsNull(0)) return -1;
    return std::max<int64_t>(0, query.GetInt64(0) - UnixMs());
}
