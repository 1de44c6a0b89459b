// The runner's end of the channel "core": the screens start and end sessions of this PC, choose what is
// shown, and hear how it goes by "onState" and "onFileEvent". UI thread.
#pragma once

#include <string>

#include "remote/common/MethodChannel.h"
#include "remote/runner/host/RemoteHostCore.h"

namespace rc {

class CoreChannelHost {
public:
    CoreChannelHost(RemoteHostCore& core, MethodChannel::End& channel);  // both outlive it
    ~CoreChannelHost();                                                  // ends the session
    CoreChannelHost(const CoreChannelHost&) = delete;
    CoreChannelHost& operator=(const CoreChannelHost&) = delete;

private:
    using Method = MethodAnswer (CoreChannelHost::*)(const rcjson::Value& arguments);
    MethodAnswer HandleMethodCall(const std::string& method, const rcjson::Value& arguments);

    MethodAnswer Start(const rcjson::Value& arguments);
    MethodAnswer StartGuest(const rcjson::Value& arguments);
    MethodAnswer StartGuestIssue(const rcjson::Value& arguments);
    MethodAnswer StartOwnDevice(const rcjson::Value& arguments);
    MethodAnswer SelectShareSource(const rcjson::Value& arguments);
    MethodAnswer RespondFileAsk(const rcjson::Value& arguments);
    void OnState(const StateReport& report);

    RemoteHostCore& core_;
    MethodChannel::End& channel_;
};

}  // namespace rc
