#include "messenger/store/MessageDB.h"
#include "messenger/common/Json.h"
#include "messenger/store/StoreJson.h"

namespace {

// The receivers of a sent note know who has read it; the copy that its sender receives doesn't.
constexpr char kUpsert[] = R"(
    INSERT INTO messages (messageCode, sendUserId, title, contents, rtfContents, sendDate, scheduleDate, state,
                          messageType, receivers, scheduleCreatedDate)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (messageCode) DO UPDATE SET
        sendUserId = excluded.sendUserId,
        title = excluded.title,
        contents = COALESCE(NULLIF(excluded.contents, ''), contents),
        rtfContents = COALESCE(NULLIF(excluded.rtfContents, ''), rtfContents),
        sendDate = excluded.sendDate,
        scheduleDate = excluded.scheduleDate,
        state = COALESCE(state, 0) | excluded.state,
        messageType = COALESCE(messageType, 0) | excluded.messageType,
        receivers = CASE WHEN excluded.receivers = '' OR (messageType & 1 AND NOT excluded.messageType & 1
                                                          AND receivers <> '')
                         THEN receivers ELSE excluded.receivers END,
        scheduleCreatedDate = CASE WHEN excluded.scheduleCreatedDate > 0
                                   THEN excluded.scheduleCreatedDate ELSE scheduleCreatedDate END)";

}  // namespace

bool CMessageDB::UpsertMessageJson(const Json::Value& note, MessageRole role) {
    if (JsonTextMember(note, "messageCode").empty()) return false;
    SqlStatement upsert = Prepare(kUpsert);
    int index = 0;
    for (const char* member : {"messageCode", "sendUserId", "title", "contents", "rtfContents"}) {
        BindTextMember(upsert, ++index, note, member);
    }
    for (const int64_t number : {JsonNumberMember(note, "sendDate"), MessageScheduleDate(note),
                                 MessageStateFromJson(note, role), static_cast<int64_t>(role)}) {
        upsert.Bind(++index, number);
    }
    upsert.Bind(++index, JsonToCompactString(JsonGetMember(note, "receivers")));
    upsert.Bind(++index, JsonNumberMember(note, "scheduleCreatedDate"));
    if (upsert.Execute()) return true;
    NoteWriteFailure();
    return false;
}

Json::Value CMessageDB::GetMessageRow(std::string_view messageCode) {
    Json::Value notes = QueryJson("SELECT * FROM messages WHERE messageCode=?", messageCode);
    if (notes.empty()) return Json::objectValue;
    AddAttachInfo(notes[0]);
    return notes[0];
}

Json::Value CMessageDB::GetRecentMessages(int limit) {
    Json::Value notes = QueryJson("SELECT * FROM messages ORDER BY sendDate DESC LIMIT ?", limit);
    for (Json::Value& note : notes) AddAttachInfo(note);
    return notes;
}

Json::Value CMessageDB::GetMailboxCounts() {
    SqlStatement row = PrepareQuery(R"(
        SELECT COUNT(*) FILTER (WHERE type & 2),
               COUNT(*) FILTER (WHERE type & 2 AND NOT state & 4),
               COUNT(*) FILTER (WHERE type & 1),
               COUNT(*) FILTER (WHERE type & 2 AND state & 1024)
        FROM (SELECT COALESCE(messageType, 0) AS type, COALESCE(state, 0) AS state FROM messages)
        WHERE NOT state & 16)");
    row.NextRow();
    Json::Value counts;
    int column = 0;
    for (const char* member : {"inbox", "inboxUnread", "sent", "star"}) counts[member] = row.GetInt(column++);
    return counts;
}

Json::Value CMessageDB::GetUnreadReceivedMessages() {
    return QueryJson(
        "SELECT messageCode, sendUserId FROM messages WHERE rowid IN "
        "(SELECT rowid FROM messages WHERE messageType & 2 AND NOT COALESCE(state, 0) & (16 | 4))");
}

Json::Value CMessageDB::GetMessageSenders() {
    Json::Value senders = Json::arrayValue;
    SqlStatement row = PrepareQuery("SELECT DISTINCT sendUserId FROM messages WHERE sendUserId <> ''");
    while (row.NextRow()) senders.append(std::string(row.GetText(0)));
    return senders;
}

std::vector<std::string> CMessageDB::GetMessagesWithoutContents(int limit) {
    std::vector<std::string> codes;
    SqlStatement row = PrepareQuery(
        "SELECT messageCode FROM messages WHERE contents='' OR contents IS NULL ORDER BY sendDate DESC LIMIT "
        "?");
    row.Bind(1, limit);
    while (row.NextRow()) codes.emplace_back(row.GetText(0));
    return codes;
}

void CMessageDB::UpdateMessageContents(std::string_view messageCode, std::string_view contents,
                                       std::string_view rtfContents, std::string_view receivers,
                                       int64_t sendDate) {
    const auto lock = LockStore();
    const ReadDates known = receivers.empty() ? ReadDates() : GetReadDates(messageCode);
    Write(
        "UPDATE messages SET contents=?, rtfContents=?, receivers=COALESCE(NULLIF(?, ''), receivers), "
        "sendDate=CASE WHEN sendDate=0 THEN MAX(?, 0) ELSE sendDate END WHERE messageCode=?",
        contents, rtfContents, receivers, sendDate, messageCode);
    PutReadDates(messageCode, known, KnownDates::Raise);
}

std::vector<std::string> CMessageDB::GetMessageContents(const std::vector<std::string>& messageCodes) {
    std::vector<std::string> contents;
    SqlStatement row = PrepareQuery("SELECT contents FROM messages WHERE messageCode=?");
    for (const std::string& code : messageCodes) {
        row.Bind(1, code);
        if (row.NextRow() && !row.GetText(0).empty()) contents.emplace_back(row.GetText(0));
        row.Reset();
    }
    return contents;
}

bool CMessageDB::MarkMessageRead(std::string_view messageCode) {
    return Write("UPDATE messages SET state = COALESCE(state, 0) | 4 WHERE messageCode=?", messageCode) >= 0;
}

void CMessageDB::MarkMessagesRead(const Json::Value& notes) {
    if (!notes.isArray()) return;
    RunAtomically([&] {
        for (const Json::Value& note : notes) MarkMessageRead(JsonGetString(note, "messageCode"));
        return true;
    });
}

bool CMessageDB::MarkMessageRetrieved(std::string_view messageCode) {
    return Write("UPDATE messages SET state = COALESCE(state, 0) | 16 | 4 WHERE messageCode=?",
                 messageCode) >= 0;
}

bool CMessageDB::DeleteMessage(std::string_view messageCode) {
    NoteDeletion(messageCode);
    return Write("DELETE FROM messages WHERE messageCode=?", messageCode) >= 0;
}

// What the store has deleted without an event of the server's, for a snapshot lacked it, may come back.
bool CMessageDB::HasMessageEnded(std::string_view messageCode) {
    return Prepare(
               "SELECT 1 FROM messageEvents WHERE command IN ('DEL', 'RETRIEVE') AND messageCode=? AND "
               "eventId > 0")
        .BindAll(messageCode)
        .NextRow();
}
