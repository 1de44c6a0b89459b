// The chats that stand at the top of a room. Whoever pins one copies its text into the room, where it would
// outlive the chat.

#include "messenger/store/ChatDB.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatSql.h"
#include "messenger/store/StoreJson.h"

namespace {

// Nothing for a chat that stays, nor for one that isn't known: it may be older than what is stored.
const std::string kSelectFate =
    "SELECT COALESCE((SELECT CASE WHEN state = -1 THEN 'deleted' WHEN " + kIsBurnChatSql +
    " THEN 'disappears' ELSE '' END FROM chats WHERE channelCode=?1 AND chatCode=?2), (SELECT 'deleted' FROM "
    "chatEvents WHERE command='DEL' AND channelCode=?1 AND chatCode=?2 LIMIT 1))";

}  // namespace

bool CChatDB::CleanPins(std::string_view channelCode, Json::Value& additional) {
    bool isChanged = false;
    for (const char* member : {"pinnedMessages", "localPins"}) {
        if (!JsonGetMember(additional, member).isArray()) continue;
        Json::Value kept = Json::arrayValue;
        for (Json::Value& pin : additional[member]) {
            SqlStatement query = PrepareQuery(kSelectFate);
            query.BindAll(channelCode, ChatCodeOfPin(pin)).NextRow();
            const std::string_view fate = query.GetText(0);
            const bool tellsText = fate == "disappears" && JsonHasNonNull(pin, "contents") &&
                                   pin["contents"] != kBurnPlaceholderText;
            if (tellsText) pin["contents"] = kBurnPlaceholderText;
            if (fate != "deleted") kept.append(pin);
            isChanged |= tellsText || fate == "deleted";
        }
        additional[member] = std::move(kept);
    }
    return isChanged;
}

void CChatDB::CleanStoredPins(std::string_view channelCode, std::string_view chatCode) {
    const auto rows =
        Query("SELECT additional FROM channels WHERE channelCode=? AND instr(additional, ?) > 0", channelCode,
              chatCode);
    if (!rows || rows->empty()) return;
    Json::Value additional = ParseJsonObjectText(rows->front().front());
    if (!CleanPins(channelCode, additional)) return;
    Write("UPDATE channels SET additional=? WHERE channelCode=?", JsonToCompactText(additional), channelCode);
}
