// The latest known state of every room of the signed-in user, in memory, so that rooms can be listed and
// windows titled without a query. A room is a JSON object with the members that the server uses, except for
// "state", which is never kept.
//
// The server session owns it; the room synchronisation fills it. UI thread; the rooms that it has given away
// may be read anywhere.
#pragma once

#include <json/value.h>

#include <QString>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "messenger/directory/UserDirectory.h"

class CChatDB;

class CChannelCache {
public:
    // Takes over the members that the object has. What a room is ("channelType", "masterChannelName",
    // "masterUserId") is never replaced by nothing.
    void Merge(const QString& channelCode, const Json::Value& channel);

    // Stores every room in an array that a job has read from the store, each in place of what was known of
    // it. `revision` is GetRevision() from before the job was posted: the members that have changed since are
    // newer than the array and stay, as does the absence of a room that was erased.
    void LoadFromArray(Json::Value channels, int revision);
    int GetRevision() const { return revision_; }
    bool HasChangedSince(int revision, const QString& channelCode, const std::string& member) const;

    // Null for an unknown room. Good until the next change.
    const Json::Value* Find(const QString& channelCode) const;

    int GetMemberCount(const QString& channelCode) const;  // 0 for an unknown room

    // Whether the server refuses a request with this code because only an earlier program knew the room. The
    // user can read and leave it on this machine alone.
    bool IsOnlyHere(const QString& channelCode, int errorCode) const;

    // All rooms as they are now, for jobs too: a later change leaves these alone.
    using Rooms = std::map<QString, std::shared_ptr<const Json::Value>>;
    Rooms GetChannels() const;

    // These users are in a known room, or aren't any more. A thousand may come or go at once.
    void AddMembers(const QString& channelCode, const std::vector<std::string>& userIds);
    void RemoveMembers(const QString& channelCode, const std::vector<std::string>& userIds);

    // One of a known room's further properties.
    void SetAdditional(const QString& channelCode, const std::string& member, const Json::Value& value);

    void Erase(const QString& channelCode);
    // Nothing was ever written there, as far as the user can see.
    void ClearLastChat(const QString& channelCode);

    // The title for a room's window: for a direct conversation the other person, else the preferred title,
    // else the room's name.
    QString GetTitle(const QString& channelCode, const CUserDirectory& userDirectory,
                     const std::string& ownUserId, const QString& preferredTitle) const;

    // While chats are being synchronised, some work waits; when that has failed, the rooms are not complete.
    void SetChatSyncing(bool syncing) { chatSyncing_ = syncing; }
    bool IsChatSyncing() const { return chatSyncing_; }
    void SetChatSyncIncomplete(bool incomplete) { chatSyncIncomplete_ = incomplete; }
    bool IsChatSyncIncomplete() const { return chatSyncIncomplete_; }

    // The session has ended.
    void Clear() { *this = {}; }

private:
    // The revisions of a room's last changes.
    struct Changes {
        int erased = 0;
        std::map<std::string, int> members;
    };

    Json::Value& OpenRoom(const QString& channelCode);
    Json::Value& ChangeMember(const QString& channelCode, const std::string& member);

    std::map<QString, std::shared_ptr<Json::Value>> channels_;
    int revision_ = 0;
    std::map<QString, Changes> changes_;
    bool chatSyncing_ = false;
    bool chatSyncIncomplete_ = false;
};

// Lane: those of these rooms that are stored, with their members, as LoadFromArray() takes them.
Json::Value ReadRooms(CChatDB& store, const std::set<std::string>& channelCodes);

// Questions to a room's object and to its members, an array of objects with "userId". Any may be of another
// kind.
bool IsDirectRoom(const Json::Value& channel);
bool HasMember(const Json::Value& members, const std::string& userId);
std::vector<std::string> GetUserIds(const Json::Value& members);  // of those that have one

// The server's answers for a room that isn't there, or not for this user.
bool IsRoomGone(int errorCode);
