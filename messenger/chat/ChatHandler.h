// The chats themselves: sends them, marks them read, applies what the server tells of them, and gives the
// pages their windows into a room's history, always out of chats.db.
//
// A sent chat goes the same way as one that comes from somebody else: into cache and store, then to every
// page as "SendChatEvent". Chats that the server lists during a synchronisation are CChannelSyncHandler's.
//
// The bridge owns it. UI thread; chats are written and read by jobs on the Chat lane, which keeps their
// order.
//
// A topic a file: ChatHandler.cpp (session, names), .Sending.cpp, .Attachments.cpp, .ReadMarks.cpp,
// .Pushes.cpp, .Loading.cpp, .Search.cpp, .Export.cpp, .Edits.cpp, .Deletion.cpp, .Reactions.cpp,
// .Pins.cpp.
#pragma once

#include <json/value.h>

#include <QString>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "messenger/channels/ChannelCache.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/chat/ChatRequests.h"
#include "messenger/chat/SendQueue.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/net/HttpClient.h"
#include "messenger/page/FileDialogs.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/sync/SyncSeqEngine.h"

struct ChatExport;

class CChatHandler final : public ICommandHandler {
public:
    // All must outlive it.
    CChatHandler(CChannelCache& channelCache, const CUserDirectory& userDirectory,
                 CChannelSyncHandler& channels, CSyncSeqEngine& syncEngine, CHttpClient& httpClient);

    // ICommandHandler
    bool OnPush(int commandCode, const Json::Value& body) override;

    // ---- The pages' commands

    void sendChat(const JsRequestContext& context, const Json::Value& request);
    void readChat(const JsRequestContext& context, const Json::Value& request);

    // Newest first.
    void getChatList(const JsRequestContext& context, const Json::Value& request);
    void peekChatList(const JsRequestContext& context, const Json::Value& request);
    // Oldest first: around a chat, where the user goes on reading, and further up and down from there.
    void getChatAround(const JsRequestContext& context, const Json::Value& request);
    void getChatEntryWindow(const JsRequestContext& context, const Json::Value& request);
    void getChatWindowBefore(const JsRequestContext& context, const Json::Value& request);
    void getChatWindowAfter(const JsRequestContext& context, const Json::Value& request);

    // By text, sender and date, newest first.
    void searchChatMessages(const JsRequestContext& context, const Json::Value& request);

    // The server's own, by who wrote them.
    void searchChatListByUser(const JsRequestContext& context, const Json::Value& request);

    // Into a text file that the user chooses.
    void exportChat(const JsRequestContext& context, const Json::Value& request);

    // The user writes a sent chat anew.
    void modChat(const JsRequestContext& context, const Json::Value& request);

    // For everybody, or on this machine alone.
    void deleteChat(const JsRequestContext& context, const Json::Value& request);
    void deleteChatLocal(const JsRequestContext& context, const Json::Value& request);

    void toggleReaction(const JsRequestContext& context, const Json::Value& request);
    void toggleVote(const JsRequestContext& context, const Json::Value& request);
    void closeVote(const JsRequestContext& context, const Json::Value& request);
    void typingChat(const JsRequestContext& context, const Json::Value& request);

    // At the top of the room: for everybody, or with the scope "me" on this machine alone.
    void pinMessage(const JsRequestContext& context, const Json::Value& request);
    void unpinMessage(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    // ---- Sending (.Sending.cpp)
    void OnSendChatResponse(const JsRequestContext& context, Json::Value chat, const std::string& localPath,
                            const CSendChatResponse& reply);

    // ---- Files that pages hand over in a chat, as "base64" (.Attachments.cpp)
    void UploadChatAttachment(const JsRequestContext& context, const Json::Value& request,
                              Json::Value additional);
    void OnAttachmentUploaded(const JsRequestContext& context, Json::Value request, Json::Value additional,
                              const CHttpResponse& response);

    // ---- Read marks (.ReadMarks.cpp): one request at a time for each room
    void SendReadChat(const JsRequestContext& context, const std::string& channelCode);
    void FinishRead(const JsRequestContext& context, const std::string& channelCode, int64_t readDate);
    void OnReadChatError(const JsRequestContext& context, const std::string& channelCode, int code,
                         const QString& text);
    void ResolveReadChat(const JsRequestContext& context, const std::string& channelCode);
    void ResendTrailingRead(const std::string& channelCode);
    void ClearCachedUnreadCount(const std::string& channelCode);

    // ---- Pushes (.Pushes.cpp)
    void OnSendChatPush(const Json::Value& chat);
    void OnModChatPush(const Json::Value& chat);
    // For a sent chat too:
    void AddSelfToDirectRoom(const std::string& channelCode);
    void EmitFirstChatOfEmptyDm(const std::string& channelCode);
    // And stores the chat. Again: unless it is there; it may have been edited or deleted since.
    enum class Storing { First, Again };
    void UpdateRoomLastChat(const Json::Value& chat, Storing storing = Storing::First);
    // A room that isn't stored, or without the own user, is fetched. Then the chat is stored again.
    void CheckRoomOfChat(const Json::Value& chat);
    void RestoreRoomOfChat(const Json::Value& chat);

    // ---- Windows into the history (.Loading.cpp)
    struct ChatListQuery;
    void ReadChatList(const JsRequestContext& context, const ChatListQuery& query);
    void AnswerChatList(const JsRequestContext& context, const ChatListQuery& query,
                        std::optional<Json::Value> chats);
    // While chats are being synchronised, nothing found doesn't mean that nothing is there.
    void RefuseChatSyncNotReady(const JsRequestContext& context);
    // With what a job reads, an answer with "chats"; no value when a query has failed.
    void AnswerWindow(const JsRequestContext& context,
                      std::function<std::optional<Json::Value>(CChatDB& store)> read);

    // ---- Export (.Export.cpp)
    void ExportChat(const JsRequestContext& context, const ChatExport& wanted);

    // ---- Edits (.Edits.cpp)
    void OnModChatResponse(const JsRequestContext& context, const Json::Value& body,
                           const CHttpResponse& response);

    // ---- Deletion (.Deletion.cpp)
    void OnDeleteChatResponse(const JsRequestContext& context, Json::Value deletion);
    struct LocalDeletion;
    void ReplyDeleteChatLocal(const JsRequestContext& context, const LocalDeletion& deletion);

    // ---- What members do with a chat (.Reactions.cpp)
    // The server answers with the chat's new `member`, which is stored.
    void ChangeChat(const JsRequestContext& context, uint16_t command, const Json::Value& request,
                    const char* member);

    // ---- Pins (.Pins.cpp)
    void ChangePins(const JsRequestContext& context, uint16_t command, Json::Value body);
    void AnswerWithPins(const JsRequestContext& context, const std::string& channelCode,
                        const Json::Value& reply);
    void ChangeLocalPins(const JsRequestContext& context, const std::string& channelCode,
                         std::function<void(Json::Value& pins)> change);

    // ---- For all
    // For a change in a room, after the one before: an answer may be the whole new state. Refuses the page's
    // request when the server can't be reached or refuses it.
    void ChangeInTurn(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                      std::function<void(const Json::Value& reply)> onAccepted);
    // Gives each chat of an array its "sendUserName".
    void AttachSenderNames(Json::Value& chats) const;

    CChannelCache& channelCache_;
    const CUserDirectory& userDirectory_;
    CChannelSyncHandler& channels_;
    CSyncSeqEngine& syncEngine_;
    CHttpClient& httpClient_;

    SendQueue sendQueue_;
    SendQueue changeQueue_;
    std::set<std::string> readsInFlight_;  // rooms
    std::set<std::string> readsTrailing_;  // of these, to be read once more
    FileDialogs dialogs_;
};
