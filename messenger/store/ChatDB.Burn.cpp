// Disappearing chats: the upsert that keeps their rules, and how they are erased.
//
// burnHard, burnRoom and burnExpire are deadlines by the server's clock, NULL when not set; the earliest
// counts. burnSkew is how far that clock was ahead of this machine's when they came. burnRedacted says that
// the server withholds the contents.

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatSql.h"
#include "messenger/store/StoreJson.h"
#include "platform/Clock.h"

namespace {

const std::string kIsLive = kIsBurnChatSql + " AND COALESCE(state, 0) <> -1";
const std::string kHasDeadline = "COALESCE(burnHard, burnRoom, burnExpire) IS NOT NULL";

// By this machine's clock.
const std::string kDeadline =
    "(MIN(COALESCE(burnHard, burnRoom, burnExpire), COALESCE(burnRoom, burnExpire, burnHard), "
    "COALESCE(burnExpire, burnHard, burnRoom)) - COALESCE(burnSkew, 0))";

const std::string kErase =
    "UPDATE chats SET contents = '', additional = '', state = -1, localPath = NULL, burnHard = NULL, "
    "burnRoom = NULL, burnExpire = NULL, burnSkew = NULL, burnRedacted = 0 WHERE ";

// A chat that comes again replaces the stored one. But a stored disappearing chat doesn't come back once it
// is erased, can't be turned into an ordinary one, and keeps the contents that a copy withholds.
constexpr char kChatUpsert[] = R"(
    INSERT INTO chats (channelCode, chatCode, sendUserId, contents, sendDate, additional, chatType,
                       systemCommand, chatFont, state, burnHard, burnRoom, burnExpire, burnSkew, burnRedacted)
    VALUES (?,?,?,?,?,?,?,?,?,?,?,?,?,?,?)
    ON CONFLICT (channelCode, chatCode) DO UPDATE SET
        sendUserId = excluded.sendUserId,
        contents = CASE WHEN excluded.burnRedacted > COALESCE(chats.burnRedacted, 0)
                             AND chats.chatType > 0 AND (chats.chatType & 32768) <> 0
                        THEN chats.contents ELSE excluded.contents END,
        sendDate = excluded.sendDate,
        additional = CASE WHEN excluded.burnRedacted > COALESCE(chats.burnRedacted, 0)
                               AND chats.chatType > 0 AND (chats.chatType & 32768) <> 0
                          THEN chats.additional ELSE excluded.additional END,
        chatType = excluded.chatType,
        systemCommand = excluded.systemCommand,
        chatFont = excluded.chatFont,
        state = excluded.state,
        burnHard = MIN(COALESCE(excluded.burnHard, burnHard), COALESCE(burnHard, excluded.burnHard)),
        burnRoom = MIN(COALESCE(excluded.burnRoom, burnRoom), COALESCE(burnRoom, excluded.burnRoom)),
        burnExpire = MIN(COALESCE(excluded.burnExpire, burnExpire), COALESCE(burnExpire, excluded.burnExpire)),
        burnSkew = COALESCE(excluded.burnSkew, burnSkew),
        burnRedacted = CASE WHEN excluded.burnRedacted > COALESCE(chats.burnRedacted, 0)
                                 AND chats.chatType > 0 AND (chats.chatType & 32768) <> 0
                            THEN 0 ELSE excluded.burnRedacted END
    WHERE NOT (COALESCE(chats.chatType, 0) > 0 AND (chats.chatType & 32768) <> 0
               AND (COALESCE(chats.state, 0) = -1
                    OR excluded.chatType <= 0 OR (excluded.chatType & 32768) = 0)))";

constexpr char kMergeDeadlines[] = R"(
    UPDATE chats SET
        burnHard = MIN(COALESCE(?1, burnHard), COALESCE(burnHard, ?1)),
        burnRoom = MIN(COALESCE(?2, burnRoom), COALESCE(burnRoom, ?2)),
        burnExpire = MIN(COALESCE(?3, burnExpire), COALESCE(burnExpire, ?3)),
        burnSkew = COALESCE(?4, burnSkew)
    WHERE channelCode = ?5 AND chatCode = ?6 AND )";

std::optional<int64_t> DeadlineOrNull(int64_t deadline) {
    return deadline > 0 ? std::optional(deadline) : std::nullopt;
}

// Without the server's time, the skew that is known already stays.
std::optional<int64_t> SkewOrNull(int64_t serverTime) {
    return serverTime > 0 ? std::optional(serverTime - UnixMs()) : std::nullopt;
}

// For an ordinary chat nothing is set, whatever it says.
void BindBurnColumns(SqlStatement& upsert, const Json::Value& chat, bool isBurnChat) {
    const Json::Value& burn = JsonGetMember(chat, "burn");
    const auto hard = DeadlineOrNull(isBurnChat ? JsonNumberMember(burn, "hardDeadline") : 0);
    const auto room = DeadlineOrNull(isBurnChat ? JsonNumberMember(burn, "roomDeadline") : 0);
    const auto expire = DeadlineOrNull(isBurnChat ? JsonNumberMember(burn, "expireAt") : 0);
    upsert.Bind(11, hard);
    upsert.Bind(12, room);
    upsert.Bind(13, expire);
    upsert.Bind(14, hard || room || expire ? SkewOrNull(JsonNumberMember(burn, "serverTime")) : std::nullopt);
    upsert.Bind(15, isBurnChat && JsonGetBool(chat, "redacted"));
}

}  // namespace

SqlStatement CChatDB::PrepareChatUpsert() {
    return Prepare(kChatUpsert);
}

bool CChatDB::BindChatUpsert(SqlStatement& upsert, const Json::Value& chat) {
    const std::string channelCode = JsonTextMember(chat, "channelCode");
    const std::string chatCode = JsonTextMember(chat, "chatCode");
    if (channelCode.empty() || chatCode.empty()) return false;

    const int64_t chatType = ChatTypeFromJson(chat);
    const int64_t state = JsonNumberMember(chat, "state");
    if (IsBurnChat(chatType) && state == kChatDeleted) {
        RedactChat(channelCode, chatCode);
        return false;
    }

    upsert.Bind(1, channelCode);
    upsert.Bind(2, chatCode);
    BindTextMember(upsert, 3, chat, "sendUserId");
    BindTextMember(upsert, 4, chat, "contents");
    upsert.Bind(5, JsonNumberMember(chat, "sendDate"));
    const Json::Value& additional = JsonGetMember(chat, "additional");
    if (additional.isObject()) {
        upsert.Bind(6, JsonToUtf8(additional));
    } else {
        BindTextMember(upsert, 6, chat, "additional");
    }
    upsert.Bind(7, chatType);
    BindTextMember(upsert, 8, chat, "systemCommand");
    BindTextMember(upsert, 9, chat, "chatFont");
    upsert.Bind(10, state);
    BindBurnColumns(upsert, chat, IsBurnChat(chatType));
    return true;
}

bool CChatDB::RedactChat(std::string_view channelCode, std::string_view chatCode) {
    if (channelCode.empty() || chatCode.empty()) return false;
    static const std::string kEraseOne = kErase + "channelCode=? AND chatCode=? AND " + kIsBurnChatSql;
    if (Write(kEraseOne, channelCode, chatCode) <= 0) return false;
    RequestCheckpoint();
    CheckpointIfRequested();
    return true;
}

bool CChatDB::MergeBurnDeadlines(std::string_view channelCode, std::string_view chatCode,
                                 const BurnDeadlines& deadlines) {
    const auto hard = DeadlineOrNull(deadlines.hard);
    const auto room = DeadlineOrNull(deadlines.room);
    const auto expire = DeadlineOrNull(deadlines.expire);
    if (channelCode.empty() || chatCode.empty() || !(hard || room || expire)) return false;
    static const std::string kMerge = kMergeDeadlines + kIsLive;
    return Write(kMerge, hard, room, expire, SkewOrNull(deadlines.serverTime), channelCode, chatCode) > 0;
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

std::optional<std::vector<CChatDB::BurnKey>> CChatDB::PurgeExpiredBurnChats() {
    static const std::string kEraseExpired = kErase + kIsLive + " AND " + kHasDeadline + " AND " + kDeadline +
                                             " <= ? RETURNING channelCode, chatCode";
    std::vector<BurnKey> erased;
    const bool done = RunInTransaction([&] {
        SqlStatement erase = Prepare(kEraseExpired);
        erase.Bind(1, UnixMs());
        while (erase.NextRow()) {
            erased.push_back({std::string(erase.GetText(0)), std::string(erase.GetText(1))});
        }
        return erase.IsComplete();
    });
    if (!done) return {};
    if (!erased.empty()) {
        RequestCheckpoint();
        CheckpointIfRequested();
    }
    return erased;
}

int64_t CChatDB::GetNextBurnDeadline() {
    static const std::string kNext =
        "SELECT MIN(" + kDeadline + ") FROM chats WHERE " + kIsLive + " AND " + kHasDeadline;
    SqlStatement query = Prepare(kNext);
    if (!query.NextRow() || query.IsNull(0)) return -1;
    return std::max<int64_t>(0, query.GetInt64(0) - UnixMs());
}
