// The account's rooms and chats: chats.db.
//
// Codes, ids and texts are UTF-8, times are Unix milliseconds of the server's clock. A room's newest chat is
// the one with the greatest chatCode, compared as text. A deleted chat stays as a row with state -1.
//
// Any thread may call; bulk work runs on the database queue's Chat lane. Each operation takes the store's
// lock for its own statements. Those headed "in the caller's transaction" write many rows that belong
// together: without Database::RunInTransaction around them, a failure leaves half of them. A writer without a
// result counts its failures (Database::GetBatchToken), so that whoever applies a batch can still give it up.
//
// A topic a file, in the order of the declarations: ChatDB.cpp (the file and its schema), then
// ChatDB.Chats.cpp, .Burn.cpp, .Channels.cpp, .Updates.cpp, .Pins.cpp, .Members.cpp, .Roster.cpp,
// .Unread.cpp, .Events.cpp, .RoomSync.cpp, .Search.cpp, .Collection.cpp, .Index.cpp, .Retention.cpp,
// .BackupMerge.cpp and .Import.cpp.
#pragma once

#include <json/value.h>

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "messenger/store/ChatRecords.h"
#include "messenger/store/Database.h"
#include "messenger/store/MembershipWindow.h"
#include "messenger/store/Retention.h"

class CChatDB final : public Database {
public:
    static constexpr StoreKind kKind = StoreKind::Chat;
    static constexpr DBQueue::Lane kLane = DBQueue::Lane::Chat;

    // Erases the disappearing chats whose time has passed, so that nobody sees them again.
    explicit CChatDB(const StoreLocation& location);

    // ---- Chats (ChatDB.Chats.cpp)
    //
    // A chat object has "channelCode", "chatCode", "sendUserId", "contents", "sendDate", "additional" (an
    // object), "chatType", "systemCommand", "chatFont" and "state". A deleted one says so in its contents; a
    // disappearing one has "burn" with its deadlines, "redacted" while the server withholds its contents, and
    // "reason" once it is gone. With a user id, only chats that this user may see are read or written
    // (MembershipWindow.h).

    // The page of a room before a chat, else before a time, else the newest; newest first. No value when it
    // couldn't be read.
    std::optional<Json::Value> GetChatsJson(std::string_view channelCode, int limit, std::string_view userId,
                                            std::string_view beforeChatCode = {}, int64_t beforeDate = 0);

    enum class Anchor { Included, Excluded };
    // The page from a chat on, oldest first; empty without an anchor. No value when it couldn't be read.
    std::optional<Json::Value> GetChatsAfterJson(std::string_view channelCode, std::string_view chatCode,
                                                 int limit, std::string_view userId, Anchor anchor);

    // In the caller's transaction. The number of chats written; those outside the user's membership don't
    // count.
    int UpsertChatsJson(const Json::Value& chats, std::string_view userId);

    enum class ChatField {
        ChannelCode,
        ChatCode,
        SendUserId,
        Contents,
        SendDate,
        Additional,
        ChatType,
        SystemCommand,
        ChatFont,
        State
    };
    // One column as text. No value when the chat isn't stored.
    std::optional<std::string> GetChatField(std::string_view channelCode, std::string_view chatCode,
                                            ChatField field);

    // New values by column name. The names become part of the SQL: never take them from outside. False on a
    // failure and for an empty map.
    using ColumnMap = std::map<std::string, std::string>;
    bool UpdateChatColumns(std::string_view channelCode, std::string_view chatCode, const ColumnMap& columns);

    // ---- Disappearing chats (ChatDB.Burn.cpp)

    struct BurnKey {
        std::string channelCode;
        std::string chatCode;
    };
    // Erases every chat whose deadline has passed, and those whose deadline the store may lack, and names
    // them. No value when it failed, or when a transaction was open: then none is erased.
    std::optional<std::vector<BurnKey>> PurgeExpiredBurnChats(const std::vector<ChatKey>& alsoExpired = {});

    // Milliseconds until the next one is due: 0 when it already is or can't be read, -1 when there is none.
    int64_t GetNextBurnDeadline();

    // Erases one now. False when there is no such disappearing chat.
    bool RedactChat(std::string_view channelCode, std::string_view chatCode);

    // Deadlines that came after the chat, by the server's clock, 0 for none; the earlier one holds. True when
    // the chat was there to take them.
    struct BurnDeadlines {
        int64_t hard = 0;
        int64_t room = 0;
        int64_t expire = 0;
        int64_t serverTime = 0;  // when the server said so

        // By ServerNowMs(), 0 for none.
        int64_t GetEarliest() const;
    };
    bool MergeBurnDeadlines(std::string_view channelCode, std::string_view chatCode,
                            const BurnDeadlines& deadlines);

    // The contents that the server had withheld. True when they were missing.
    bool RestoreBurnContents(std::string_view channelCode, std::string_view chatCode,
                             std::string_view contents);

    // No value when the chat isn't stored.
    std::optional<int64_t> GetChatType(std::string_view channelCode, std::string_view chatCode);

    // ---- Rooms (ChatDB.Channels.cpp)
    //
    // A room object has "channelCode", "channelName", "masterChannelName", "masterUserId", "channelType",
    // "lastChatDate", "lastChatContents", "unreadCount" and "additional" (an object).

    // Null when the room isn't stored.
    Json::Value GetChannelJson(std::string_view channelCode);

    // Every room, with its "state" and its active "members" too.
    Json::Value GetAllChannelsJson();

    // [{"userId"}]
    Json::Value GetActiveMemberIds(std::string_view channelCode);

    enum class Rooms { Any, DirectOnly };
    // The room whose active members are exactly these, given as ids or as objects with "userId". Empty when
    // there is none.
    std::string FindRoomWithExactMembers(const Json::Value& members, Rooms rooms);

    // Where a user goes on reading. No value when it couldn't be read.
    struct EntryAnchor {
        std::string chatCode;  // the first unread chat; empty when there is none
        int64_t readOffset = 0;
    };
    std::optional<EntryAnchor> GetEntryAnchor(std::string_view channelCode, std::string_view userId);

    // Room objects from the server. What they lack stays as it is stored, and so do the pins that only this
    // machine knows. The number of rooms written.
    int UpsertChannelJson(const Json::Value& channels);

    enum class ChannelField {
        ChannelCode,
        ChannelName,
        MasterChannelName,
        MasterUserId,
        ChannelType,
        LastChatDate,
        LastChatContents,
        UnreadCount,
        Additional,
        State
    };
    std::optional<std::string> GetChannelField(std::string_view channelCode, ChannelField field);
    bool UpdateChannelColumns(std::string_view channelCode,
                              const ColumnMap& columns);  // like UpdateChatColumns

    // ---- Changing chats and rooms (ChatDB.Updates.cpp)

    // Leaves a tombstone: an ordinary chat keeps its contents, a disappearing one loses them.
    void MarkChatDeleted(std::string_view channelCode, std::string_view chatCode);
    // Removes the row. When it was the newest chat, call RefreshLastChat() after it.
    void DeleteChat(std::string_view channelCode, std::string_view chatCode);
    // The same for the user, on this machine alone: the server goes on sending the chat, and it stays away.
    void DeleteChatHere(std::string_view channelCode, std::string_view chatCode);
    std::set<ChatKey> GetChatsDeletedHere();
    bool IsNewestChat(std::string_view channelCode, std::string_view chatCode);

    int64_t GetChatSendDate(std::string_view channelCode,
                            std::string_view chatCode);  // 0 when it isn't stored
    bool RoomHasChats(std::string_view channelCode);

    // {"exists", "chatCode", "channelCode", "sendUserId", "sendDate", "chatType", "additional" (as text),
    // "contents"}, or "chatDeleted" in place of the last two. No value for a chat that isn't stored,
    // disappears, or isn't for this user.
    std::optional<Json::Value> GetChatDetailJson(std::string_view channelCode, std::string_view chatCode,
                                                 std::string_view userId);

    // The members that the object has, of "contents", "additional", "chatType", "state", "systemCommand" and
    // "chatFont". A disappearing chat takes only its deletion and its deadlines, a deleted one nothing. False
    // when the write failed.
    bool UpdateChatFromJson(std::string_view channelCode, std::string_view chatCode, const Json::Value& chat);

    // An edit by the sender: merges its "additional" into the stored one and marks the chat as edited.
    bool EditChatContents(std::string_view channelCode, std::string_view chatCode, const Json::Value& edit);

    // Empty when there is none.
    std::string GetChatLocalPath(std::string_view channelCode, std::string_view chatCode);
    void SetChatLocalPath(std::string_view channelCode, std::string_view chatCode, std::string_view path);

    // Further properties of a chat or a room, an object. A member is read, changed and written under one
    // lock.
    Json::Value GetChatAdditional(std::string_view channelCode, std::string_view chatCode);
    bool SetChatAdditionalMember(std::string_view channelCode, std::string_view chatCode,
                                 const std::string& member, const Json::Value& value);
    Json::Value GetChannelAdditional(std::string_view channelCode);
    void SetChannelAdditional(std::string_view channelCode, const Json::Value& additional);
    bool SetChannelAdditionalMember(std::string_view channelCode, const std::string& member,
                                    const Json::Value& value);

    // A room's last chat, as lists show it. RefreshLastChat takes it from the newest chat, whatever that is,
    // and gives {"lastChat", "lastChatDate", "lastChatType", "lastChatState"}.
    Json::Value RefreshLastChat(std::string_view channelCode);
    void SetLastChatIfNewer(std::string_view channelCode, int64_t date, std::string_view contents);
    void RecomputeAllLastChats();
    Json::Value GetStoredLastChats();  // [{"channelCode", "lastChatDate", "lastChatContents"}]

    // The room with its members, chats and read offsets.
    void DeleteChannelCascade(std::string_view channelCode);

    void SetChannelName(std::string_view channelCode, std::string_view name);
    void SetUnreadCount(std::string_view channelCode, int count);

    // Bits of a room's state.
    static constexpr int kChannelMuted = 2;
    static constexpr int kChannelFavorite = 4;
    enum class Bits { Set, Clear };
    void SetChannelStateBits(std::string_view channelCode, int bits, Bits change);
    // Exactly these rooms have the bit.
    void ReplaceChannelStateBit(int bit, const std::vector<std::string>& channelCodes);
    std::map<std::string, int> GetAllChannelStates();

    // When a room was pinned to the top of the list, 0 = not pinned.
    void SetPinnedDate(std::string_view channelCode, int64_t pinnedDate);
    int64_t GetPinnedDate(std::string_view channelCode);
    std::map<std::string, int64_t> GetAllPinnedDates();
    int CountPinnedChannels();

    // ---- Chats at the top of a room (ChatDB.Pins.cpp)
    //
    // A room's "additional" has them with their texts: those that everybody sees in "pinnedMessages", the
    // user's own in "localPins".

    // Takes the pins of deleted chats out of such an object, and the texts of those that disappear. Whether
    // there was something to take out.
    bool CleanPins(std::string_view channelCode, Json::Value& additional);
    // The same in the stored room, for whoever has deleted this chat or learned that it disappears.
    void CleanStoredPins(std::string_view channelCode, std::string_view chatCode);

    // ---- Who is in a room (ChatDB.Members.cpp)
    //
    // The own user's row decides which chats are kept (MembershipWindow.h). Own joins and leaves therefore
    // delete what lies outside, in the caller's transaction; AddMember and SetMemberLeft are for everybody
    // else.

    void AddMember(std::string_view channelCode, std::string_view userId,
                   int64_t registDate);  // 0: the stored one
    void AddMemberIfAbsent(std::string_view channelCode, std::string_view userId, int64_t registDate);
    void SetMemberLeft(std::string_view channelCode, std::string_view userId);

    // The own user leaves, at this time or now: the chats up to then go. Nothing happens, here and when he
    // joins, if he has come or gone since that time: pushes and lists overtake each other.
    void UpsertMember(std::string_view channelCode, std::string_view userId, int64_t leaveDate);
    // The own user joins again, at this time or now: the chats before go. False when he is back already.
    bool RejoinRoom(std::string_view channelCode, std::string_view userId, int64_t joinDate);
    // Before the own user writes into a direct room they had left. True when they had.
    bool RejoinDirectRoomIfLeft(std::string_view channelCode, std::string_view userId, int64_t date);
    // A chat has come for a direct room that the own user left earlier. True when it brings the room back.
    bool ReviveDirectRoom(std::string_view channelCode, std::string_view userId, int64_t chatDate);

    bool ChannelExists(std::string_view channelCode);
    bool HasMemberRow(std::string_view channelCode, std::string_view userId);  // active or left
    // No value when it couldn't be read.
    std::optional<MembershipWindow> GetMemberWindow(std::string_view channelCode, std::string_view userId);

    // No value for an empty code and when it couldn't be read.
    std::optional<MemberRowMap> GetMemberRows(std::string_view channelCode);
    // The time of leaving by room, 0 where the user is a member.
    std::map<std::string, int64_t> GetMembershipsOfUser(std::string_view userId);

    // ---- Member lists to fetch again (ChatDB.Roster.cpp)

    // Marks a room whose stored member list isn't to be trusted. ApplyRoster() removes the mark.
    bool MarkRosterPending(std::string_view channelCode);
    bool ClearRosterPending(std::string_view channelCode);
    std::optional<std::vector<std::string>> ListRosterPending();
    // Every group room of the user. The number of new marks; -1 on a failure, and inside a transaction.
    int MarkRosterPendingAllGroups(std::string_view userId);

    enum class RosterApply {
        Applied,
        OwnRowChanged,  // since the baseline; nothing written
        WriteFailed     // nothing written; also inside a transaction
    };
    struct RosterResult {
        RosterApply outcome = RosterApply::WriteFailed;
        int added = 0;
        int removed = 0;
    };
    // Brings a room's members in line with the server's list. `baseline` is GetMemberRows() from before the
    // server was asked: rows that have changed since are newer than the list and stay.
    RosterResult ApplyRoster(std::string_view channelCode, std::string_view userId,
                             const MemberRowMap& baseline, const std::set<std::string>& serverUserIds,
                             int64_t leaveDate);

    // ---- What has been read (ChatDB.Unread.cpp)

    // How far a user has read a room. Only ever moves forward.
    void UpsertChannelOffset(std::string_view channelCode, std::string_view userId, int64_t offsetDate);
    ReadOffsets GetChannelOffsets(std::string_view channelCode);
    std::map<std::string, ReadOffsets> GetAllChannelOffsets();  // by room
    // The same as text, there may be so many: [{"channelCode", "offsetDate", "userId"}].
    std::string GetAllOffsetsJson();

    // No value unless the room has chats and the user an offset.
    struct ReadState {
        int64_t lastSendDate = 0;
        int64_t offsetDate = 0;
    };
    std::optional<ReadState> GetLastSendDateAndOffset(std::string_view channelCode, std::string_view userId);

    int CountUnread(std::string_view channelCode, std::string_view userId);

    // Every room with its newest visible chat: [{"channelCode", "lastChat", "lastChatContents",
    // "lastChatType", "lastChatState", "lastChatDate", "unreadCount"}].
    Json::Value GetChannelSummariesJson(std::string_view userId);
    // The same without the counts, for the rooms that have a visible chat.
    Json::Value GetLastVisibleChatsJson(std::string_view userId);

    // ---- Events from the server (ChatDB.Events.cpp), in the caller's transaction. The user may be empty.

    ChatEventApply ApplyChatEvents(const Json::Value& events, std::string_view userId);
    ChannelEventApply ApplyChannelEvents(const Json::Value& events, std::string_view userId);

    // The log of applied events; the first row of an event stays.
    void InsertChatEventIfAbsent(int64_t eventId, std::string_view command, std::string_view channelCode,
                                 std::string_view chatCode, std::string_view sendUserId, int64_t sendDate);

    // ---- The sync engine's streams (ChatDB.RoomSync.cpp), in the caller's transaction. `userId` is the
    // signed-in user. After false, and when the batch token has changed, the transaction must be rolled back.

    enum class MissingMembers { Keep, Close };  // members that a room's event doesn't list
    bool ApplyRoomListEvents(const Json::Value& events, std::string_view userId, MissingMembers missing,
                             RoomChangeSet& changes);
    // The whole list as it was at the time `takenAt`, when the server was asked: the user leaves every room
    // that it lacks, at that time. Never call it with a failed or partial reply, for an empty list is a
    // complete one.
    bool ApplyRoomListSnapshot(const Json::Value& items, const Json::Value& reads, std::string_view userId,
                               int64_t takenAt, RoomChangeSet& changes);
    // The same for who has only the codes of the rooms in such a list.
    void LeaveMissingRooms(const std::set<std::string>& listed, std::string_view userId, int64_t takenAt,
                           RoomChangeSet& changes);

    bool ApplyRoomEvents(std::string_view channelCode, const Json::Value& events, std::string_view userId,
                         RoomChangeSet& changes);
    // Deletes the chats from `authoritativeFrom` until `takenAt` that the snapshot lacks; 0 = none.
    bool ApplyRoomSnapshot(std::string_view channelCode, const RoomSnapshot& snapshot,
                           std::string_view userId, RoomChangeSet& changes);
    // "SendChatEvent", "ReadChatEvent", "DeleteChatEvent", "ReactionChatEvent", "VoteEvent" or
    // "CloseVoteEvent".
    bool ApplyRoomPush(std::string_view push, const Json::Value& body, std::string_view userId,
                       RoomChangeSet& changes);

    OwnMembership GetOwnMembership(std::string_view channelCode, std::string_view userId);
    // Whether room and own member row are there for a new chat's push.
    bool CanApplySendChat(const Json::Value& body, std::string_view userId);

    // ---- Searching a room (ChatDB.Search.cpp)

    // Newest first, at most `limit`. Nothing without a keyword, a sender or a date.
    ChatSearchResult SearchChatsInRoom(std::string_view channelCode, const ChatSearchFilter& filter,
                                       std::string_view userId, int limit);

    // ---- A room's photos, files, links and votes (ChatDB.Collection.cpp)

    // In no order, and neither deleted nor disappearing chats nor those of the system. No value when they
    // couldn't be read.
    std::optional<std::vector<CollectionRow>> QueryCollectionChats(std::string_view channelCode,
                                                                   std::string_view userId,
                                                                   CollectionFilter filter);

    // ---- Reads for the search index (ChatDB.Index.cpp). No value when they couldn't be read.

    std::optional<Json::Value> GetChatsByKeys(const std::vector<ChatKey>& keys);
    // In the order of their row ids, each with its own as "rid".
    std::optional<Json::Value> GetChatsAfterRowid(int64_t rowid, int limit);
    std::optional<Json::Value> GetMentionChatsAfterRowid(std::string_view channelCode, int64_t rowid,
                                                         int limit);
    std::optional<Json::Value> GetMembershipWindows(std::string_view userId,
                                                    const std::vector<std::string>& channelCodes);
    // As the user calls the rooms, or else everybody.
    std::optional<Json::Value> GetChannelNames(const std::vector<std::string>& channelCodes);
    // Takes the changes of chats behind a row out of the oldest `limit` in the index's queue: for who comes
    // to those rows anyway. The number of them, -1 on a failure.
    int ForgetDirtyAfterRowid(int64_t rowid, int limit);

    // ---- Retention (ChatDB.Retention.cpp)

    // No value when it couldn't be read.
    std::optional<std::vector<std::string>> GetRoomsWithChatsBefore(int64_t cutoff);
    // Deletes at most `limit` old chats of `room.channelCode`, the oldest first, and adds to the record;
    // `thumbnails` gets the addresses of their pictures. With the last one it stores the room's new last chat
    // and badge. The number deleted; -1 on a failure, and inside a transaction.
    int PurgeRoomChatsBefore(int64_t cutoff, PurgeScope scope, std::string_view userId, int limit,
                             RetentionRoomState& room, std::vector<std::string>& thumbnails);

    // ---- What a moved-aside file still holds (ChatDB.BackupMerge.cpp)

    // The number of rows that have come back, or gone again. Throws as BackupMerge does.
    int MergeBackupFile(const QString& file, const std::string& ownUserId);

    // ---- What a previous program kept (ChatDB.Import.cpp). All texts, as its file has them. What is stored
    // is newer and stays, and what was deleted doesn't come back.

    struct ImportedChat {
        std::string chatCode, channelCode, sendUserId, contents, sendDate, chatType, state, additional;
    };
    bool ImportChatRow(const ImportedChat& chat);

    struct ImportedChannel {
        std::string channelCode, channelName, masterChannelName, channelType;
        std::string lastChatDate, lastChatContents, unreadCount, state;
    };
    bool ImportChannelRow(const ImportedChannel& channel);

private:
    void FillSchema(SchemaStatements& schema) const override;

    // New values for the row with this key. False on a failure and for an empty map.
    bool UpdateRow(const std::string& table, const ColumnMap& columns, const ColumnMap& key);

    template <typename Entry, typename Bind>
    std::optional<Json::Value> ReadEach(const std::string& sql, const std::vector<Entry>& entries, Bind bind);

    void IndexBurnDeadlines();
    void IndexMentions();
    void IndexDeletions();
    // A moved-aside file may have it, too.
    void NoteDeletion(std::string_view channelCode, std::string_view chatCode);
    // What the server has sent once more before such a file could say that the user has deleted it here.
    int DeleteAgain();

    // Rooms. What the server says of a room's "additional", for its column, with the pins that only this
    // machine knows, and without those that it knows to be gone. An empty one leaves the column alone, but
    // for the mark of an import.
    std::string CarryOverLocalPins(std::string_view channelCode, const Json::Value& additional);

    // Members. Whether this one has come or gone since. Writing brings one back into a direct room that he
    // left at any time.
    bool IsOutdated(std::string_view channelCode, std::string_view userId, int64_t date);
    void SetMemberWindow(std::string_view channelCode, std::string_view userId, const MemberRow& window);
    // The same, but a registDate of 0 keeps the stored one. False when it failed.
    bool UpsertMemberRow(std::string_view channelCode, std::string_view userId, const MemberRow& row);
    // The own user's row as a list of members has it. Such a list may be older than what chats have told
    // since: it brings the user back neither into a direct room nor into a group left after the time it
    // gives. True when it does.
    bool ApplyOwnMemberRow(std::string_view channelCode, std::string_view userId, MemberRow row);
    // Deletes what was sent before this time, and clears the room's last chat.
    void ResetRoomHistory(std::string_view channelCode, int64_t before);
    bool IsDirectRoom(std::string_view channelCode);

    // Events. Those of a list, in its order.
    using EventList = std::vector<const Json::Value*>;
    ChatEventApply ApplyChatEvents(const EventList& events, std::string_view userId);
    // Brings a direct room back, or says that the room is missing.
    void CheckRoomOfNewChat(std::string_view channelCode, int64_t sendDate, std::string_view userId,
                            ChatEventApply& summary);
    void ApplyChatChange(const std::string& type, const Json::Value& event, ChatEventApply& summary);

    void ApplyChannelEvent(const Json::Value& event, std::string_view userId, ChannelEventApply& summary);
    void ApplyMakeChannelRow(const Json::Value& event, ChannelEventApply& summary);
    void ApplyModChannelRow(const Json::Value& event, ChannelEventApply& summary);
    void UpsertRoomOfEvent(const Json::Value& channel, std::string_view channelName,
                           std::string_view masterChannelName, ChannelEventApply& summary);
    void ApplyMemberEvent(const Json::Value& event, std::string_view userId, ChannelEventApply& summary);
    void ApplyOwnMuteFlag(const Json::Value& event, std::string_view userId);
    void ApplyChannelFlagEvent(const std::string& type, const std::string& channelCode);

    // The sync engine's streams.
    void ApplyRoomListEvent(const Json::Value& event, std::string_view userId, MissingMembers missing,
                            RoomChangeSet& changes);
    void ApplyMemberItem(const Json::Value& member, std::string_view userId, RoomChangeSet& changes);
    // Those that a room's whole list lacks, when the list has the own user.
    void CloseMissingMembers(const std::string& channelCode, const Json::Value& members,
                             std::string_view userId);
    void ApplyChatEventRun(EventList& events, std::string_view userId, RoomChangeSet& changes);
    void DeleteChatsMissingIn(const EventList& events, std::string_view channelCode, int64_t from,
                              int64_t takenAt);
    void ApplyPushedChat(const Json::Value& chat, const std::string& channelCode, std::string_view userId,
                         RoomChangeSet& changes);
    void RefreshLastChatOfRoom(std::string_view channelCode);
};
