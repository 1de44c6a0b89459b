// What the screens need of this desktop, on the channel "own_device": secrets in the keyring, the browser,
// this PC's name, the start with the session, and the other process that stands by for the user's own
// devices. UI thread; whatever may have to wait for the keyring's user or for a disk is asked on a worker.
#pragma once

#include <QThreadPool>

#include "platform/Keyring.h"
#include "platform/UiThread.h"
#include "remote/common/MethodChannel.h"
#include "remote/runner/SingleInstanceOwner.h"

namespace rc {

class OwnDeviceChannel {
public:
    // The one keyring, for calls with "ask" and for the others.
    struct Keyrings {
        Keyring& asking;    // its user, when it is locked
        Keyring& refusing;  // at once
    };

    // All of them outlive it. The function starts the version that has replaced this one, which then ends;
    // false when it can't be started.
    OwnDeviceChannel(
        MethodChannel::End& channel, Keyrings keyrings, SingleInstanceOwner& owner,
        std::function<bool()> startNewerVersion = [] { return false; });

    // Gives the last writes a moment. The keyring answers nobody afterwards if it has not by then.
    ~OwnDeviceChannel();
    OwnDeviceChannel(const OwnDeviceChannel&) = delete;
    OwnDeviceChannel& operator=(const OwnDeviceChannel&) = delete;

private:
    using Reply = MethodChannel::Reply;

    struct Secrets {
        explicit Secrets(Keyring& keyring) : keyring(keyring) { worker.setMaxThreadCount(1); }
        Keyring& keyring;
        QThreadPool worker{};
    };

    void HandleMethodCall(const std::string& method, const rcjson::Value& arguments, const Reply& reply);
    void AnswerSecret(const std::string& method, const rcjson::Value& arguments, const Reply& reply);
    void SetAutoStart(const rcjson::Value& arguments, const Reply& reply);

    // Questions to the same worker are answered in the order in which they came.
    void AnswerFrom(QThreadPool& worker, const Reply& reply, std::function<MethodAnswer()> work);

    MethodChannel::End& channel_;
    SingleInstanceOwner& owner_;
    const std::function<bool()> startNewerVersion_;
    Secrets asking_;
    Secrets refusing_;
    QThreadPool autostart_;  // one thread
    UiAnchor anchor_;
};

}  // namespace rc
