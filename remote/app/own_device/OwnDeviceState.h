// How this PC stands by for its user's own other devices: what the screens, the tray and the window's title
// show. Any thread.
#pragma once

#include <QString>
#include <optional>
#include <string>

namespace rc {

enum class OwnDevicePhase {
    Loading,
    SignedOut,
    SigningIn,  // in the browser
    Pairing,    // by a code
    Registering,
    Waiting,
    Connecting,
    Connected,
    Elsewhere,  // another window stands by
    Removed,    // the user has taken this PC off his list
    Error,      // it tries again by itself
};
std::string GetName(OwnDevicePhase phase);  // for the log: "signedOut"

// Why a sign-in in the browser has failed.
enum class SsoLoginError {
    Cancelled,
    Browser,  // it can't be opened
    Timeout,
    Forbidden,
    Disabled,
    Unavailable,
    InvalidCallback,
    Exchange,
};

struct OwnDeviceState {
    OwnDevicePhase phase = OwnDevicePhase::Loading;
    QString message{};
    QString account{};      // who is signed in
    QString viewerLabel{};  // who is connected; may be empty
    std::optional<SsoLoginError> ssoError{};

    bool operator==(const OwnDeviceState&) const = default;

    bool IsSignedIn() const;
    bool HasSession() const;  // that runs, or is about to
};

}  // namespace rc
