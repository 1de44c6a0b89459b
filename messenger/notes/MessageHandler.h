// The notes box: short notes that colleagues send each other, called messages in every name. It keeps the
// stored notes in step with the server, applies what the server tells of them, and serves the pages out of
// message.db.
//
// After the sign-in, notes come in one of two ways: by OrdinarySync, or by the sync engine. Both bring notes
// without their contents, which are fetched some at a time after that, or when somebody opens a note.
//
// The bridge owns it. UI thread; notes are read and written by jobs on the Message lane, which keeps their
// order.
//
// A topic a file: MessageHandler.cpp (session, composer, and what all commands share), .Box.cpp (what pages
// read), .Changes.cpp (what the user does with notes), .Sync.cpp, .Contents.cpp, .Pushes.cpp.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "messenger/directory/UserDirectory.h"
#include "messenger/notes/MessageRequests.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/store/MessageDB.h"
#include "messenger/sync/OrdinarySync.h"
#include "messenger/sync/SyncSeqEngine.h"

class CMessageHandler final : public ICommandHandler {
public:
    using Done = OrdinarySync::Done;

    // Both must outlive it.
    CMessageHandler(const CUserDirectory& userDirectory, CSyncSeqEngine& syncEngine);

    // Called when the pages may read the notes, and again whenever they should read them anew.
    void SetReadyCallback(std::function<void()> onReady) { readyCallback_ = std::move(onReady); }

    // ---- Synchronisation the ordinary way, by OrdinarySync (.Sync.cpp)

    void StartMessageSync() { sync_.Run(); }
    // For who misses something: not while the sync engine keeps the notes.
    void RequestMessageSync();
    void RepairSync(Done done) { sync_.Repair(std::move(done)); }
    void OnConnectionLost() { sync_.OnConnectionLost(); }

    // ---- Around the sync engine

    // It has brought the notes up to date.
    void OnMessageReady();
    // After each of its applies in the domain "msg".
    void OnSyncSeqApplied(const SyncSeqAfter& after);
    // It has stored this push.
    void CheckPushRole(int commandCode, const Json::Value& push);

    // ---- Pushes (.Pushes.cpp)

    // Stores what the server tells of a note, one push after the other, and calls `done` when that is
    // through, for the pages to hear of it. False for a push that is no note's.
    bool HandlePushQueued(int commandCode, const Json::Value& push, std::function<void()> done);

    // ---- The pages' commands

    void syncMessage(const JsRequestContext& context, const Json::Value& request);
    void getMessageDetail(const JsRequestContext& context, const Json::Value& request);
    void getMessageCounts(const JsRequestContext& context, const Json::Value& request);
    void searchMessageListByUser(const JsRequestContext& context, const Json::Value& request);

    void openMessageSendWindow(const JsRequestContext& context, const Json::Value& request);
    // The same for a note to everybody else in a room.
    void sendMessageToRoomMembers(const JsRequestContext& context, const Json::Value& request);
    void sendMessage(const JsRequestContext& context, const Json::Value& request);
    void readMessage(const JsRequestContext& context, const Json::Value& request);
    void readAllMessages(const JsRequestContext& context, const Json::Value& request);
    void deleteMessage(const JsRequestContext& context, const Json::Value& request);
    void retrieveMessage(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    OrdinarySync::Box MakeBox();
    void SubscribeMessageSenders();

    // ---- Contents that a synchronisation has left out (.Contents.cpp)
    void FetchMissingContents();
    // Whoever reads the store after `done` finds them there. Not ok: the server has none.
    void FetchContents(const std::vector<std::string>& messageCodes, Done done, ErrorCallback onError);

    // ---- What the user does (.Changes.cpp)
    void OnSendNoteResponse(const JsRequestContext& context, Json::Value note,
                            const CSendNoteResponse& reply);
    // Asks the server for a change of notes. Once it agrees, `follow` makes the same change in the store, and
    // what it returns goes to the page, after `onStored`.
    using Follow = std::function<Json::Value(CMessageDB& store)>;
    void ChangeNotes(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                     Follow follow, std::function<void()> onStored = {});

    // ---- Pushes (.Pushes.cpp)
    void CheckMessageRole(int commandCode, const Json::Value& push, bool hasRoleEvidence);

    // ---- For all
    // With "errorCode" 0, whatever is there.
    void AnswerWith(const JsRequestContext& context, Json::Value members) const;
    void RaiseReady() const;

    const CUserDirectory& userDirectory_;
    CSyncSeqEngine& syncEngine_;
    std::function<void()> readyCallback_;

    OrdinarySync sync_{MakeBox()};

    // Notes whose contents were asked for in this session: some are really empty.
    enum class Asked { Once, InVain };
    std::map<std::string, Asked> contentsAsked_;
    bool isFetchingContents_ = false;
    int64_t lastComposer_ = 0;
};
