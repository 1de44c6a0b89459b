// The latest known state of every room of the signed-in user, in memory, so that rooms can be listed and
// windows titled without a query. A room is a JSON object with the members that the server uses, except for
// "state", which is never kept.
//
// The main view owns it; the room synchronisation fills it. UI thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <map>

#include "messenger/directory/UserDirectory.h"

class CChannelCache {
public:
    // Takes over the members that the object has. What a room is ("channelType", "masterChannelName",
    // "masterUserId") is never replaced by nothing.
    void Merge(const QString& channelCode, const Json::Value& channel);

    // Stores every room in an array, each in place of what was known of it.
    void LoadFromArray(const Json::Value& channels);

    // Null for an unknown room. Good until the next change.
    const Json::Value* Find(const QString& channelCode) const;
    Json::Value ToArray() const;  // in the order of their codes

    // The user is in a known room.
    void AddMember(const QString& channelCode, const std::string& userId);

    void Erase(const QString& channelCode) { channels_.erase(channelCode); }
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
    std::map<QString, Json::Value> channels_;
    bool chatSyncing_ = false;
    bool chatSyncIncomplete_ = false;
};

// Whether this member tells what a room is.
bool IsChannelIdentityKey(const std::string& member);
bool IsNullOrEmptyString(const Json::Value& value);
