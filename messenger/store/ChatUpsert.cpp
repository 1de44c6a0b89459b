#include "messenger/store/ChatUpsert.h"

#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/GoneChats.h"
#include "messenger/store/StoreJson.h"
#include "platform/Clock.h"

namespace {

const std::string kValues = R"(
    INTO chats (channelCode, chatCode, sendUserId, contents, sendDate, additional, chatType, systemCommand,
                chatFont, state, burnHard, burnRoom, burnExpire, burnSkew, burnRedacted)
    VALUES (?,?,?,?,?,?,?,?,?,?,?,?,?,?,?))";

// For new chats, which most are. With OR IGNORE nothing can stop it halfway: SQLite then keeps no copies of
// the pages it changes, which would take a third of the time.
const std::string kInsert = "INSERT OR IGNORE" + kValues;

const std::string kReplace = "INSERT" + kValues + R"(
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
        state = CASE WHEN chats.state = -1 THEN -1 ELSE excluded.state END,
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

std::optional<int64_t> PositiveOrNull(int64_t time) {
    return time > 0 ? std::optional(time) : std::nullopt;
}

}  // namespace

CChatDB::BurnDeadlines BurnDeadlinesFromJson(const Json::Value& chat) {
    const Json::Value& burn = JsonGetMember(chat, "burn");
    return {.hard = JsonNumberMember(burn, "hardDeadline"),
            .room = JsonNumberMember(burn, "roomDeadline"),
            .expire = JsonNumberMember(burn, "expireAt"),
            .serverTime = JsonNumberMember(burn, "serverTime")};
}

BurnColumns::BurnColumns(const CChatDB::BurnDeadlines& deadlines)
    : hard(PositiveOrNull(deadlines.hard)),
      room(PositiveOrNull(deadlines.room)),
      expire(PositiveOrNull(deadlines.expire)) {
    if (!HasDeadline() || deadlines.serverTime <= 0) return;
    // The chat may have waited on its way, in the server's list of events for days.
    const bool isLate = IsServerClockValid() && ServerNowMs() > deadlines.serverTime;
    skew = (isLate ? ServerNowMs() : deadlines.serverTime) - UnixMs();
}

ChatUpsert::ChatUpsert(CChatDB& store, std::string_view userId)
    : store_(store),
      windows_(store, userId),
      deletedHere_(store.GetChatsDeletedHere()),
      insert_(store.Prepare(kInsert)),
      replace_(store.Prepare(kReplace)) {}

bool ChatUpsert::Write(const Json::Value& chat) {
    const std::string channelCode = JsonTextMember(chat, "channelCode");
    const std::string chatCode = JsonTextMember(chat, "chatCode");
    if (channelCode.empty() || chatCode.empty()) return false;
    if (deletedHere_.contains({channelCode, chatCode})) return false;
    if (!windows_.Admits(channelCode, JsonNumberMember(chat, "sendDate"))) return false;
    const bool isDeleted = JsonNumberMember(chat, "state") == kChatDeleted;
    const bool disappears = IsBurnChat(ChatTypeFromJson(chat));
    if (isDeleted && disappears) {
        if (store_.RedactChat(channelCode, chatCode)) return false;
        // It may be pinned though it isn't there.
        if (!store_.GetChatType(channelCode, chatCode)) store_.DeleteChat(channelCode, chatCode);
        NoteGoneChat(store_, channelCode, chatCode);
        return false;
    }

    Bind(insert_, chat);
    bool isStored = insert_.Execute() && insert_.GetChanges() > 0;
    if (!isStored) {
        Bind(replace_, chat);
        isStored = replace_.Execute();
    }
    if (!isStored) store_.NoteWriteFailure();
    if (isDeleted || disappears) NoteGoneChat(store_, channelCode, chatCode);
    return isStored;
}

void ChatUpsert::Bind(SqlStatement& statement, const Json::Value& chat) {
    const int64_t chatType = ChatTypeFromJson(chat);
    BindTextMember(statement, 1, chat, "channelCode");
    BindTextMember(statement, 2, chat, "chatCode");
    BindTextMember(statement, 3, chat, "sendUserId");
    BindTextMember(statement, 4, chat, "contents");
    statement.Bind(5, JsonNumberMember(chat, "sendDate"));
    if (const Json::Value& additional = JsonGetMember(chat, "additional"); additional.isObject()) {
        statement.Bind(6, JsonToUtf8(additional));
    } else {
        BindTextMember(statement, 6, chat, "additional");
    }
    statement.Bind(7, chatType);
    BindTextMember(statement, 8, chat, "systemCommand");
    BindTextMember(statement, 9, chat, "chatFont");
    statement.Bind(10, JsonNumberMember(chat, "state"));
    statement.Bind(15, IsBurnChat(chatType) && JsonGetBool(chat, "redacted"));
    if (!IsBurnChat(chatType)) return;  // an ordinary chat has no deadlines, whatever it says

    const BurnColumns columns(BurnDeadlinesFromJson(chat));
    statement.Bind(11, columns.hard);
    statement.Bind(12, columns.room);
    statement.Bind(13, columns.expire);
    statement.Bind(14, columns.skew);
}
