// What the server tells of notes: lists of events, pushes, and snapshots.
//
// A statement that fails makes the whole call fail, so that it comes again. What an event lacks or has in the
// wrong kind is passed over, for it would be the same the next time.

#include <set>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/StoreJson.h"

namespace {

// Older servers name the command in place of the type. A note that was sent has no type then.
std::string EventTypeOf(const Json::Value& event) {
    const std::string type = JsonGetString(event, "eventType");
    if (!type.empty()) return type;
    const std::string command = JsonGetString(event, "command");
    if (command == "ReadMessageEvent") return "READ";
    if (command == "DeleteMessageEvent") return "DEL";
    return command == "RetrieveMessageEvent" ? "RETRIEVE" : "";
}

const Json::Value& NoteOf(const Json::Value& event) {
    const Json::Value& note = JsonGetMember(event, "message");
    return note.isObject() ? note : event;
}

const Json::Value& AttachmentsOf(const Json::Value& note) {
    const Json::Value& attachments = JsonGetMember(note, "attachs");
    return attachments.empty() ? JsonGetMember(note, "attachInfo") : attachments;
}

// Who has read a note, and when. An event may say it itself or in its note.
struct Reader {
    explicit Reader(const Json::Value& event)
        : userId(JsonGetString(event, "readUserId")), date(JsonNumberMember(event, "readDate")) {
        if (userId.empty()) userId = JsonGetString(NoteOf(event), "readUserId");
        if (date == 0) date = JsonNumberMember(NoteOf(event), "readDate");
    }

    std::string userId;
    int64_t date;
};

}  // namespace

bool CMessageDB::ApplyMessageEvents(const Json::Value& events, std::vector<std::string>& removedContents) {
    const int token = GetBatchToken();
    ReadNotes reads;
    if (events.isArray()) {
        for (const Json::Value& event : events) ApplyMessageEvent(event, reads, removedContents);
    }
    for (const auto& [messageCode, dates] : reads) {
        MarkMessageRead(messageCode);
        PutReadDates(messageCode, dates, KnownDates::Replace);
    }
    return token == GetBatchToken();
}

void CMessageDB::ApplyMessageEvent(const Json::Value& event, ReadNotes& reads,
                                   std::vector<std::string>& removedContents) {
    const std::string type = EventTypeOf(event);
    const Json::Value& note = NoteOf(event);
    const std::string messageCode = JsonGetString(note, "messageCode");
    if (messageCode.empty()) return;
    LogMessageEvent(event, type, messageCode);

    if (type == "SEND" || type == "RECEIVE" || type.empty()) {
        UpsertMessageJson(note, MessageRoleOfEventType(type));
        UpsertAttachJson(messageCode, AttachmentsOf(note), LocalPaths::Ignore);
    } else if (type == "READ") {
        const Reader reader(event);
        ReadDates& dates = reads[messageCode];
        if (!reader.userId.empty()) dates[reader.userId] = reader.date > 0 ? reader.date : ServerNowMs();
    } else if (type == "DEL") {
        AppendContents(messageCode, removedContents);
        DeleteMessage(messageCode);
    } else if (type == "RETRIEVE") {
        AppendContents(messageCode, removedContents);
        MarkMessageRetrieved(messageCode);
    }
}

void CMessageDB::LogMessageEvent(const Json::Value& event, const std::string& type,
                                 const std::string& messageCode) {
    const int64_t eventId = JsonNumberMember(event, "eventId");
    if (eventId <= 0 || type.empty()) return;
    const Json::Value& note = NoteOf(event);
    const Reader reader(event);
    const bool isRead = type == "READ";
    Write(
        "INSERT OR REPLACE INTO messageEvents (eventId, command, messageCode, sendUserId, sendDate, receive) "
        "VALUES (?,?,?,?,?,?)",
        eventId, type, messageCode, isRead ? reader.userId : JsonGetString(note, "sendUserId"),
        isRead ? reader.date : JsonNumberMember(note, "sendDate"), JsonGetBool(event, "receive"));
}

void CMessageDB::AppendContents(const std::string& messageCode, std::vector<std::string>& contents) {
    for (std::string& text : GetMessageContents({messageCode})) contents.push_back(std::move(text));
}

bool CMessageDB::ApplyMessagePush(std::string_view push, const Json::Value& body, PushRules rules,
                                  MessagePushEffects& effects) {
    const std::string messageCode = JsonGetString(body, "messageCode");
    if (messageCode.empty()) return false;
    if (push == "SendMessageEvent") {
        if (HasMessageEnded(messageCode)) return true;
        const MessageRole role = MessageRoleOf(body);
        effects.noRoleEvidence = role == MessageRole::None;
        if (effects.noRoleEvidence && rules.strict) return false;
        return UpsertMessageJson(body, role) &&
               UpsertAttachJson(messageCode, AttachmentsOf(body), LocalPaths::Ignore);
    }
    if (push == "ReadMessageEvent") {
        const Reader reader(body);
        if (reader.userId.empty()) return !rules.strict;
        const bool isMarked = !(rules.strict || rules.ownRead) || MarkMessageRead(messageCode);
        return SetReceiverReadDate(messageCode, reader.userId, reader.date) && isMarked;
    }
    // They are logged because the note may be in a moved-aside store alone.
    if (push == "DeleteMessageEvent") {
        LogMessageEvent(body, "DEL", messageCode);
        AppendContents(messageCode, effects.removedContents);
        return DeleteMessage(messageCode);
    }
    if (push == "RetrieveMessageEvent") {
        LogMessageEvent(body, "RETRIEVE", messageCode);
        AppendContents(messageCode, effects.removedContents);
        return MarkMessageRetrieved(messageCode);
    }
    return false;
}

bool CMessageDB::ApplyMessageSnapshot(int64_t authoritativeFrom, const Json::Value& items,
                                      const Json::Value& reads, const Json::Value& tombstones,
                                      std::vector<std::string>& removedContents) {
    if (authoritativeFrom <= 0 || !items.isArray() || !reads.isArray() || !tombstones.isArray()) return false;
    std::set<std::string> kept;
    for (const Json::Value& item : items) kept.insert(JsonGetString(NoteOf(item), "messageCode"));
    for (const Json::Value& tombstone : tombstones) {
        if (EventTypeOf(tombstone) != "RETRIEVE") continue;
        kept.insert(JsonGetString(NoteOf(tombstone), "messageCode"));
    }
    kept.erase("");

    // Bit 8 is on notes that were brought here from other files: the server doesn't list them.
    const auto stored =
        Query("SELECT messageCode FROM messages WHERE sendDate >= ? AND NOT COALESCE(messageType, 0) & 8",
              authoritativeFrom);
    if (!stored) return false;
    int deleted = 0;
    for (const std::vector<std::string>& row : *stored) {
        if (row[0].empty() || kept.contains(row[0])) continue;
        AppendContents(row[0], removedContents);
        if (!DeleteMessage(row[0])) return false;
        ++deleted;
    }
    if (deleted > 0) {
        DebugLog(QString("[SyncSeq] msg 다시 받기 정리 — 서버에 없는 쪽지 %1건 삭제, 유지 %2건")
                     .arg(deleted)
                     .arg(kept.size()));
    }
    return ApplyMessageEvents(items, removedContents) && ApplyMessageEvents(reads, removedContents) &&
           ApplyMessageEvents(tombstones, removedContents);
}
