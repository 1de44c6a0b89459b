// The account's notes: message.db.
//
// Codes, ids and texts are UTF-8, times are Unix milliseconds of the server's clock. A note is known by its
// "messageCode". Its state and role are bits (MessageJson.h), its "receivers" a JSON text: an array of
// groups, each with a "list" of entries {"key": a user id, "readDate": when that user read the note}.
//
// Any thread may call; bulk work runs on the database queue's Message lane. Each operation takes the store's
// lock for its own statements, and reads don't wait for it. The appliers write what belongs together: without
// Database::RunInTransaction around them, a failure leaves half of it. `removedContents` gets the contents of
// the notes that are deleted or taken back, for their cached pictures to go too.
//
// A topic a file, in the order of the declarations: MessageDB.cpp (the file and its schema), then
// MessageDB.Notes.cpp, .Attachments.cpp, .Receivers.cpp, .Events.cpp, .Index.cpp, .Retention.cpp,
// .BackupMerge.cpp and .Import.cpp.
#pragma once

#include <json/value.h>

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "messenger/store/Database.h"
#include "messenger/store/MessageJson.h"
#include "messenger/store/Retention.h"

// What a push did besides changing rows.
struct MessagePushEffects {
    bool noRoleEvidence = false;  // a note came that doesn't say whether the user sent or received it
    std::vector<std::string> removedContents;
};

class CMessageDB final : public Database {
public:
    static constexpr StoreKind kKind = StoreKind::Message;
    static constexpr DBQueue::Lane kLane = DBQueue::Lane::Message;

    explicit CMessageDB(const StoreLocation& location);

    // ---- Notes (MessageDB.Notes.cpp)
    //
    // A row has "messageCode", "sendUserId", "title", "contents", "rtfContents", "sendDate", "scheduleDate",
    // "state", "receivers", "messageType" (the role) and "scheduleCreatedDate". With attachments, it also has
    // "attachInfo": a JSON text, an array of {"url", "fileId", "name", "fileName", "size", "localPath"}.

    // A note that the user has sent or received. One that is stored already keeps its bits and whatever the
    // new one lacks. False when nothing was written.
    bool UpsertMessageJson(const Json::Value& note, MessageRole role);

    Json::Value GetMessageRow(std::string_view messageCode);  // an empty object when it isn't stored
    Json::Value GetRecentMessages(int limit);                 // newest first
    Json::Value GetMailboxCounts();                           // {"inbox", "inboxUnread", "sent", "star"}
    Json::Value GetUnreadReceivedMessages();                  // [{"messageCode", "sendUserId"}]
    Json::Value GetMessageSenders();                          // user ids

    std::vector<std::string> GetMessagesWithoutContents(int limit);  // codes, the newest first
    // For a note whose contents were fetched later. Empty receivers and a date of 0 change nothing, and no
    // receiver's read date goes back.
    void UpdateMessageContents(std::string_view messageCode, std::string_view contents,
                               std::string_view rtfContents, std::string_view receivers, int64_t sendDate);
    // Of the notes that have any.
    std::vector<std::string> GetMessageContents(const std::vector<std::string>& messageCodes);

    bool MarkMessageRead(std::string_view messageCode);
    void MarkMessagesRead(const Json::Value& notes);  // [{"messageCode"}]
    bool MarkMessageRetrieved(std::string_view messageCode);
    bool DeleteMessage(std::string_view messageCode);
    // The server has told that the note was deleted or taken back. An answer may overtake the line, which
    // then tells of the note only after its end.
    bool HasMessageEnded(std::string_view messageCode);

    // ---- Attachments (MessageDB.Attachments.cpp)

    enum class LocalPaths { Ignore, Keep };  // Keep only what this program wrote, never a path from a server
    // An array, or a text that holds one, as "attachs" and "attachInfo" have them. False when it is no such
    // text or couldn't be written.
    bool UpsertAttachJson(std::string_view messageCode, const Json::Value& attachments, LocalPaths paths);

    // Where a copy lies on this machine. Empty when there is none.
    std::string GetAttachLocalPath(std::string_view messageCode, std::string_view fileId);
    void SetAttachLocalPath(std::string_view messageCode, std::string_view fileId, std::string_view path);
    int64_t GetAttachFileLength(std::string_view messageCode, std::string_view fileId);  // 0 when unknown

    // ---- Who has read a note (MessageDB.Receivers.cpp)

    // Replaces the reader's time; 0 is now. False when it failed, and when the receivers aren't a list.
    bool SetReceiverReadDate(std::string_view messageCode, std::string_view readerId, int64_t readDate);

    // What the server tells of the notes that the user sent. Times only ever rise.
    bool ApplySentReads(const Json::Value& items);
    bool ApplySentReadPush(const Json::Value& body);

    // ---- What the server tells of notes (MessageDB.Events.cpp), in the caller's transaction. After false it
    // must be rolled back, or at least come again.

    bool ApplyMessageEvents(const Json::Value& events, std::vector<std::string>& removedContents);

    struct PushRules {
        bool strict = false;   // refuse what can't be applied whole, for the caller to fetch it by events
        bool ownRead = false;  // it is the user who has read the note
    };
    // "SendMessageEvent", "ReadMessageEvent", "DeleteMessageEvent" or "RetrieveMessageEvent".
    bool ApplyMessagePush(std::string_view push, const Json::Value& body, PushRules rules,
                          MessagePushEffects& effects);

    // All notes from `authoritativeFrom` on, as the server has them: others from then on are deleted.
    bool ApplyMessageSnapshot(int64_t authoritativeFrom, const Json::Value& items, const Json::Value& reads,
                              const Json::Value& tombstones, std::vector<std::string>& removedContents);

    // ---- Reads for the search index (MessageDB.Index.cpp): "messageCode", "sendUserId", "title",
    // "contents", "rtfContents", "sendDate", "state" and "messageType". No value when
    // they couldn't be read.

    std::optional<Json::Value> GetMessagesByCodes(const std::vector<std::string>& messageCodes);
    // In the order of their row ids, each with its own as "rid".
    std::optional<Json::Value> GetMessagesAfterRowid(int64_t rowid, int limit);

    // ---- Retention (MessageDB.Retention.cpp)

    // Deletes at most `limit` old notes with their attachments, and tells what they were. Fewer than `limit`
    // = there are no more. -1 on a failure, and inside a transaction.
    int PurgeMessagesBefore(int64_t cutoff, PurgeScope scope, int limit, PurgeStats& received,
                            PurgeStats& sent, std::vector<std::string>& removedContents);

    // ---- What a moved-aside file still holds (MessageDB.BackupMerge.cpp)

    // The number of rows that have come back. Throws as BackupMerge does.
    int MergeBackupMessages(const QString& file);

    // ---- What a previous program kept (MessageDB.Import.cpp). All texts, as its file has them.
    // A note that is stored, or was deleted, stays as it is.

    struct ImportedMessage {
        std::string receivers, messageCode, sendUserId, title, sendDate, scheduleDate, messageType, state;
        std::string contents;  // "{RTF}" separates the formatted contents from the plain ones
    };
    bool ImportPrevDataMessage(const ImportedMessage& message);

private:
    void FillSchema(SchemaStatements& schema) const override;
    void IndexDeletions();
    void NoteDeletion(std::string_view messageCode);  // a moved-aside file may have it, too

    void AddAttachInfo(Json::Value& note);

    // Who has read a note, and when. The list of a note's receivers can be long: what a page tells of it is
    // written at once.
    using ReadDates = std::map<std::string, int64_t>;    // by the reader's id
    using ReadNotes = std::map<std::string, ReadDates>;  // by the note's code
    enum class KnownDates { Replace, Raise };
    bool PutReadDates(std::string_view messageCode, const ReadDates& dates, KnownDates known);
    ReadDates GetReadDates(std::string_view messageCode);
    void PutSentReads(std::string_view messageCode, ReadDates dates);

    void ApplyMessageEvent(const Json::Value& event, ReadNotes& reads,
                           std::vector<std::string>& removedContents);
    void LogMessageEvent(const Json::Value& event, const std::string& type, const std::string& messageCode);
    void AppendContents(const std::string& messageCode, std::vector<std::string>& contents);
};
