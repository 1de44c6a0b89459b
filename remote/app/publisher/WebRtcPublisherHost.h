// The screens' end of the channel "webrtc": captures what the runner names, and publishes it. Each start has
// an epoch; what belongs to an older one no longer counts, and whatever still runs for it gives up at its
// next step. UI thread.
#pragma once

#include <QSize>
#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "platform/Timer.h"
#include "platform/UiThread.h"
#include "platform/web/PageHost.h"
#include "remote/app/publisher/PictureStream.h"
#include "remote/app/publisher/RemoteWebRtcPublisher.h"
#include "remote/app/publisher/WebPublisherPage.h"
#include "remote/common/MethodChannel.h"

namespace rc {

class WebRtcPublisherHost {
public:
    // The channel outlives it. The page is made at the first start, which loads the web engine, and goes a
    // moment after the last one's end: the next may come in weeks.
    WebRtcPublisherHost(MethodChannel::End& channel, PageHostFactory createPage);
    ~WebRtcPublisherHost();
    WebRtcPublisherHost(const WebRtcPublisherHost&) = delete;
    WebRtcPublisherHost& operator=(const WebRtcPublisherHost&) = delete;

    // The runner offers WebRTC from then on.
    void Attach();

private:
    // One call of the runner's at work. It is over when nobody holds this any more: every callback that it
    // waits for does, so that one which is dropped doesn't hold up those that follow.
    using Step = std::shared_ptr<void>;

    void OnCall(const std::string& method, const rcjson::Value& call);
    void Queue(std::function<void(Step)> work);
    void RunNextStep();

    void Start(int64_t epoch, const rcjson::Value& call, const Step& step);
    void Publish(int64_t epoch, const rcjson::Value& call, uint32_t source, const Step& step);
    RemoteWebRtcPublisher::Callbacks MakeCallbacks(int64_t epoch);
    void ApplyFirstRate(int64_t epoch, const rcjson::Value& call, const Step& step);
    void Switch(int64_t epoch, const rcjson::Value& call, const Step& step);
    void Signal(int64_t epoch, const rcjson::Value& call);
    void Configure(int64_t epoch, const rcjson::Value& call, const Step& step);
    void Stop(int64_t epoch);

    bool MakePage();
    void Capture(int64_t epoch, const rcjson::Value& call,
                 std::function<void(uint32_t source, const std::string& error)> onAnswer);
    void StopCurrent();
    void Rest();
    void Fail(int64_t epoch, const std::string& message);
    void TellSize();
    void Tell(const std::string& method, int64_t epoch, rcjson::Object arguments);

    MethodChannel::End& channel_;
    const PageHostFactory createPage_;

    int64_t nativeEpoch_ = -1;  // what the runner wants; -1 for nothing
    int64_t activeEpoch_ = -1;  // what is being captured

    std::unique_ptr<PictureStream> stream_;
    std::unique_ptr<WebPublisherPage> page_;
    std::unique_ptr<RemoteWebRtcPublisher> publisher_;
    std::string lostText_;  // why it fails when the display goes
    QSize size_;            // of what is captured
    QSize toldSize_;

    std::deque<std::function<void(Step)>> steps_;
    bool isBusy_ = false;
    Timer restTimer_{[this] { Rest(); }};
    UiAnchor anchor_;
};

}  // namespace rc
