// What the server sends unasked: completed with what the pages can't know themselves, then handed to the
// handler that applies it, then to the pages.
//
// The bridge owns it. UI thread.
//
// A topic a file: ServerPushes.cpp, what concerns projects in .Projects.cpp.
#pragma once

#include <json/value.h>

#include <string>
#include <vector>

class CBurnHandler;
class CChannelCache;
class CMessageHandler;
class CPopupHandler;
class CPresenceHandler;
class CProjectSync;
class CSyncSeqEngine;
class CUcHandler;
class CUserDirectory;
class ICommandHandler;
class IJsBridge;

class CServerPushes {
public:
    struct Parts {  // all outlive it
        IJsBridge& bridge;
        const std::vector<ICommandHandler*>& handlers;  // each is asked whether the push is its own
        const CUserDirectory& people;
        CPresenceHandler& presence;
        CUcHandler& uc;
        CSyncSeqEngine& syncEngine;
        const CChannelCache& rooms;
        CBurnHandler& burn;
        CMessageHandler& notes;
        CProjectSync& projects;
        CPopupHandler& popups;
    };
    explicit CServerPushes(const Parts& parts) : parts_(parts) {}

    void OnPush(int commandCode, const Json::Value& body);

private:
    Json::Value CompletePush(int commandCode, Json::Value push);
    // True when the sync engine has taken the push.
    bool PassSyncGate(int commandCode, const std::string& name, const Json::Value& push);
    void FanOutPush(int commandCode, const std::string& name, const Json::Value& push);
    bool ApplyPush(int commandCode, const Json::Value& push);
    // As the pages may have it. Comments in threads have an event of their own before it.
    void EmitStoredPush(int commandCode, const std::string& name, Json::Value push);

    const Parts parts_;
};
