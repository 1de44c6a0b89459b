#include "remote/app/own_device/OwnDeviceServices.h"

namespace rc {

OwnDeviceServices::OwnDeviceServices(MethodChannel::End& channel, std::string builtInServer,
                                     ApiTransport transport)
    : native(channel), api(std::move(transport)), store(native), builtInServer(std::move(builtInServer)) {}

void OwnDeviceServices::WantsStandby(std::function<void(bool)> onAnswer) {
    tasks_.Run(FindOut(std::move(onAnswer)));
}

Task<> OwnDeviceServices::FindOut(std::function<void(bool)> onAnswer) {
    if (store.HasPairRequest()) {
        onAnswer(true);
        co_return;
    }
    const StoredLogin login = co_await store.LoadTokens(MayAsk::No);
    if (login.isRefused) {
        const std::optional<OwnDeviceProfile> profile = co_await store.FindProfile();
        onAnswer(profile && !profile->server.empty());
        co_return;
    }
    onAnswer(login.tokens.has_value());
}

}  // namespace rc
