// The screens' end of the channel "webrtc": captures what the runner names, and publishes it. Each start has
// an epoch; what belongs to an older one no longer counts, and whatever still runs for it gives up at its
// next step. UI thread.
#pragma once

#include <memory>

#include "platform/web/PageHost.h"
#include "remote/common/MethodChannel.h"

namespace rc {

class WebRtcPublisherHost {
public:
    // The channel outlives it. The first page is made at the first start: that loads the web engine.
    WebRtcPublisherHost(MethodChannel::End& channel, PageHostFactory createPage);
    ~WebRtcPublisherHost();

    // The runner offers WebRTC from then on.
    void Attach();

private:
    class Publishing;
    std::unique_ptr<Publishing> publishing_;
};

}  // namespace rc
