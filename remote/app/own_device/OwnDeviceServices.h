// What standing by works with. The program has one of it, which outlives all controllers: a new one may begin
// while the last one still finishes its work. UI thread.
#pragma once

#include <functional>
#include <string>

#include "platform/Task.h"
#include "remote/app/own_device/OwnDeviceApi.h"
#include "remote/app/own_device/OwnDeviceNative.h"
#include "remote/app/own_device/OwnDeviceStore.h"
#include "remote/common/MethodChannel.h"

namespace rc {

class OwnDeviceServices {
public:
    // The server is the organisation's own, "https://host:443"; empty when it has set none.
    OwnDeviceServices(MethodChannel::End& channel, std::string builtInServer,
                      ApiTransport transport = MakeHttpTransport());

    OwnDeviceNative native;
    OwnDeviceApi api;
    OwnDeviceStore store;
    const std::string builtInServer;

    // Whether the user has set this PC up to stand by, or wants to just now. A locked keyring isn't opened
    // for that: the window stays empty meanwhile.
    void WantsStandby(std::function<void(bool wants)> onAnswer);

private:
    Task<> FindOut(std::function<void(bool)> onAnswer);

    Tasks tasks_;
};

}  // namespace rc
