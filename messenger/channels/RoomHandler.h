// What the pages ask about rooms and do with them. Questions are answered from the channel cache and
// chats.db. Changes go to the server first; those that it has accepted are applied here by
// CChannelSyncHandler, as if somebody else had made them.
//
// The bridge owns it. UI thread; chats.db is read by jobs on the Chat lane.
//
// A topic a file: RoomHandler.List.cpp (what pages read of rooms), .Summaries.cpp (last chats and badges),
// .Creation.cpp, .Conferences.cpp, .Edits.cpp (members, names and pins) and .Leaving.cpp.
#pragma once

#include <json/value.h>

#include <QString>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "messenger/channels/ChannelCache.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/channels/RoomAnswers.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/page/ICommandHandler.h"

// A room to be made on the server.
struct NewChannel {
    Json::Value users = {};        // ids, the own one among them
    std::string channelType = {};  // "GROUP", "CONFERENCE"; empty for a direct room
    QString channelName = {};
    Json::Value additional = {};  // an object, or null
    bool forceCreate = false;     // even if there is one with the same members
};

class CRoomHandler final : public ICommandHandler {
public:
    // All outlive it.
    CRoomHandler(CChannelCache& channelCache, const CUserDirectory& userDirectory, CChannelSyncHandler& sync)
        : channelCache_(channelCache), userDirectory_(userDirectory), sync_(sync) {}

    // ---- The pages' commands, named like their actions

    void getChannelList(const JsRequestContext& context, const Json::Value& request);
    void getChannelSummaries(const JsRequestContext& context, const Json::Value& request);
    void getChannel(const JsRequestContext& context, const Json::Value& request);
    void findChannelByMembers(const JsRequestContext& context, const Json::Value& request);
    // The direct room with these people, also one that isn't made before its first chat.
    void openChannel(const JsRequestContext& context, const Json::Value& request);
    // Pages tell which room is open. Nothing here needs to know.
    void focusChannel(const JsRequestContext& context, const Json::Value& request);

    void createChatRoom(const JsRequestContext& context, const Json::Value& request);
    void createGroupChatRoom(const JsRequestContext& context, const Json::Value& request);

    // Rooms that whoever knows their code and password may join.
    void createConference(const JsRequestContext& context, const Json::Value& request);
    void joinConference(const JsRequestContext& context, const Json::Value& request);
    void listConference(const JsRequestContext& context, const Json::Value& request);
    void inviteConference(const JsRequestContext& context, const Json::Value& request);

    void addChannelMember(const JsRequestContext& context, const Json::Value& request);
    void setChannelName(const JsRequestContext& context, const Json::Value& request);
    // Whether the user hears of new chats there.
    void setRoomNotification(const JsRequestContext& context, const Json::Value& request);
    // Pins are this machine's own. One too many is an answer, with its error code, and no refusal.
    void setChannelPin(const JsRequestContext& context, const Json::Value& request);

    // The user leaves, or takes somebody else out of the room; the second is for several rooms at once.
    void removeChannelMember(const JsRequestContext& context, const Json::Value& request);
    void removeChannel(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override { nextListRequests_.reset(); }

private:
    // ---- What pages read (.List.cpp, .Summaries.cpp)
    // For a job that describes rooms, with the names of those in them.
    KnownRooms GetKnownRooms(std::shared_ptr<const CUserDirectory::Names> names) const;
    void WriteChannelList(const std::vector<JsRequestContext>& requests);
    struct RoomText;
    void ReadRoom(const QString& channelCode, std::function<void(const RoomText&)> then);
    void GetChannelFromServer(const JsRequestContext& context, const QString& channelCode);
    // `room` says how many chats wait there to be read, by a job that was posted at this revision. Marks that
    // were set since go into it.
    void TakeUnreadCount(Json::Value& room, int revision);

    // ---- New rooms (.Creation.cpp)
    // Makes the room, tells all pages of it ("MakeChannelEvent") and answers the one that asked.
    void MakeChannel(const JsRequestContext& context, const NewChannel& channel);
    void OnMakeChannelResponse(const JsRequestContext& context, const NewChannel& channel,
                               const Json::Value& reply);
    void StoreMadeRoom(const NewChannel& channel, const Json::Value& reply);

    // ---- Conferences (.Conferences.cpp)
    void OnConferenceJoined(const JsRequestContext& context, const Json::Value& joined);
    // What the server's description of it may lack: that it is one, its name, and the user among the members.
    void CompleteConference(const QString& channelCode, const std::string& name);

    CChannelCache& channelCache_;
    const CUserDirectory& userDirectory_;
    CChannelSyncHandler& sync_;

    // Pages may ask faster than a long list is written. Those that ask meanwhile get the next one: the job
    // that writes the list holds them.
    std::weak_ptr<std::vector<JsRequestContext>> nextListRequests_;
};
