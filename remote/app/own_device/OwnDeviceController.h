// Stands by for the user's own other devices: signs in, registers this PC, and begins a session when one of
// them asks for it. UI thread.
#pragma once

#include <QString>
#include <functional>
#include <memory>
#include <string>

#include "remote/app/core/Observable.h"

namespace rc {

enum class OwnDevicePhase {
    Loading,
    SignedOut,
    SigningIn,
    Pairing,
    Registering,
    Waiting,
    Connecting,
    Connected,
    Elsewhere,  // another window stands by
    Removed,    // the user has taken this PC off his list
    Error,
};

struct OwnDeviceState {
    OwnDevicePhase phase = OwnDevicePhase::Loading;
    QString message{};
    QString viewerLabel{};  // who is connected; may be empty

    bool IsSignedIn() const;
    bool HasSession() const;  // that runs, or is about to
};

struct AutoStartStatus {
    bool supported = false;
    bool enabled = false;
    bool requiresApproval = false;
};

class OwnDeviceController {
public:
    virtual ~OwnDeviceController() = default;

    Observable<OwnDeviceState> state;
    Observable<AutoStartStatus> autoStart;

    virtual void Start() = 0;

    // A link of the messenger, which may name a server and bring a code.
    virtual void StandbyFromMessenger(const std::string& server, const std::string& code) = 0;

    virtual void Disconnect() = 0;
    virtual void SetAutoStart(bool isEnabled) = 0;
};

// Empty where the program can't stand by.
using OwnDeviceFactory = std::function<std::unique_ptr<OwnDeviceController>()>;

}  // namespace rc
