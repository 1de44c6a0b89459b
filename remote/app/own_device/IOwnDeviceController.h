// Stands by for its user's own other devices, as the screens know it. They follow what it tells, and ask it
// for what their user wants. A listener must not destroy it: post that. UI thread.
#pragma once

#include <QString>
#include <functional>
#include <optional>
#include <string>

#include "remote/app/core/Observable.h"
#include "remote/app/own_device/OwnDeviceNative.h"
#include "remote/app/own_device/OwnDeviceProfile.h"
#include "remote/app/own_device/OwnDeviceState.h"
#include "remote/app/own_device/QrPairing.h"

namespace rc {

// A link has brought a code, and with it the login of whoever made it: he could see and use this PC without
// being asked again. Any web page can open such a link, so the user decides.
struct PairQuestion {
    QString name;
    std::string server;  // "https://host:443"

    bool operator==(const PairQuestion&) const = default;
};

class IOwnDeviceController {
public:
    virtual ~IOwnDeviceController() = default;

    Observable<OwnDeviceState> state;
    Observable<std::optional<OwnDeviceProfile>> profile;  // none until it has been read
    Observable<AutoStartStatus> autoStart;
    Observable<std::optional<QrPairView>> qrView;          // while a code for the phone is shown
    Observable<std::optional<PairQuestion>> pairQuestion;  // while one is open

    virtual QString GetDeviceName() const = 0;        // the user's name for it, else the computer's own
    virtual std::string GetServerOrigin() const = 0;  // of the login, else where a sign-in would go

    // ---- Its life

    virtual void Start() = 0;

    // It tells nothing more. Its owner keeps it until the call, which comes within 8 seconds: a login that is
    // just being renewed would be lost, and the next start signed out.
    virtual void Dispose(std::function<void()> onDrained) = 0;

    // ---- Signing in

    virtual void SignIn() = 0;  // in the browser
    virtual void CancelSignIn() = 0;

    // As typed. The answer tells whether the code was taken; why not stands in the state.
    virtual void RedeemPairCode(const std::string& text, std::function<void(bool isTaken)> onAnswer) = 0;

    virtual void StartQrPair() = 0;
    virtual void CancelQrPair() = 0;

    // A link of the messenger, which may name a server and bring a code.
    virtual void StandbyFromMessenger(const std::string& server, const std::string& code) = 0;

    enum class PairAnswer { Cancel, Register };
    virtual void AnswerPairQuestion(PairAnswer answer) = 0;  // nothing when none is open

    virtual void SignOut() = 0;

    // ---- Standing by

    virtual void ClaimWaiting() = 0;  // in this window, when another one had it
    virtual void RetryNow() = 0;
    virtual void Disconnect() = 0;

    virtual void Rename(const QString& name) = 0;  // empty: the computer's own
    virtual void SetAutoStart(bool isEnabled) = 0;
};

}  // namespace rc
