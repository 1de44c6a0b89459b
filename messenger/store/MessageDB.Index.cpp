#include "messenger/store/MessageDB.h"
#include "messenger/common/Json.h"

namespace {

// NULL reads as "" and 0.
Json::Value ReadNote(const SqlStatement& row) {
    Json::Value note;
    int column = 0;
    for (const char* member : {"messageCode", "sendUserId", "title", "contents", "rtfContents"}) {
        note[member] = std::string(row.GetText(column++));
    }
    for (const char* member : {"sendDate", "state", "messageType"}) {
        note[member] = Json::Int64(row.GetInt64(column++));
    }
    return note;
}

}  // namespace

std::optional<Json::Value> CMessageDB::GetMessagesByCodes(const std::vector<std::string>& messageCodes) {
    Json::Value notes = Json::arrayValue;
    SqlStatement row = PrepareQuery(
        "SELECT messageCode, sendUserId, title, contents, rtfContents, sendDate, state, messageType FROM "
        "messages WHERE messageCode=?");
    for (const std::string& code : messageCodes) {
        row.Bind(1, code);
        const bool isFound = row.NextRow();
        if (isFound) notes.append(ReadNote(row));
        if (!isFound && !row.IsComplete()) return {};
        row.Reset();
    }
    return notes;
}

std::optional<Json::Value> CMessageDB::GetMessagesAfterRowid(int64_t rowid, int limit) {
    Json::Value notes = Json::arrayValue;
    SqlStatement row = PrepareQuery(
        "SELECT messageCode, sendUserId, title, contents, rtfContents, sendDate, state, messageType, rowid "
        "FROM messages WHERE rowid > ? ORDER BY rowid LIMIT ?");
    row.BindAll(rowid, limit);
    while (row.NextRow()) notes.append(ReadNote(row))["rid"] = Json::Int64(row.GetInt64(8));
    return row.IsComplete() ? std::optional(std::move(notes)) : std::nullopt;
}
