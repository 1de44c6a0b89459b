// How people are just now: their icons, nicks and photos, as the server tells of them, for the pages; and the
// status that the user chooses.
//
// The bridge owns it. UI thread.
#pragma once

#include "messenger/page/ICommandHandler.h"

class COrgSyncHandler;
class CPresenceMonitor;
class CUserDirectory;

class CPresenceHandler final : public ICommandHandler {
public:
    struct Parts {  // all outlive it
        CPresenceMonitor& monitor;
        COrgSyncHandler& orgSync;
        CUserDirectory& people;
    };
    explicit CPresenceHandler(const Parts& parts) : parts_(parts) {}

    // The line is new: its server has forgotten whose presence we want to hear of. Once somebody is signed
    // in, it is told again.
    void OnConnected() { resubscribePending_ = true; }
    void SubscribeAgain();

    // Nobody here sees anybody any more.
    void ForgetSubscriptions();

    // See IJsBridge.
    void EmitPresenceUpdate(const Json::Value& users);

    void changeStatus(const JsRequestContext& context, const Json::Value& request);

    // ICommandHandler. Tells the pages itself.
    bool OnPush(int commandCode, const Json::Value& body) override;

private:
    void OnOwnIcon(const Json::Value& body);
    void OnSubscribedNews(const Json::Value& body);
    void OnPhotoMayExist(const std::string& userId);
    void EmitUserPresencePush(const Json::Value& user);
    void EmitPresence(const Json::Value& users);

    const Parts parts_;
    bool resubscribePending_ = false;
};
