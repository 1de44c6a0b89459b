// What standing by needs of this desktop, asked of the runner on the channel "own_device": the keyring, the
// browser, this PC's name, the start with the session. Nothing here throws: a refusal is logged, unless it is
// a locked keyring's, and the answer is then the harmless one. UI thread.
#pragma once

#include <string>

#include "platform/Task.h"
#include "remote/common/MethodChannel.h"

namespace rc {

// Whether the program starts with the user's session.
struct AutoStartStatus {
    bool supported = false;
    bool enabled = false;
    bool requiresApproval = false;  // the desktop still waits for the user's yes

    bool operator==(const AutoStartStatus&) const = default;
};

// Whether a locked keyring may ask its user for the password, which takes up to a minute. Without it, a
// locked one refuses at once.
enum class MayAsk { No, Yes };

// What the keyring holds. A refusal says nothing about that.
struct StoredSecret {
    bool isRefused = false;
    std::string text{};  // empty when there is none
};

class OwnDeviceNative {
public:
    explicit OwnDeviceNative(MethodChannel::End& channel) : channel_(channel) {}  // outlives it

    // ---- The one secret that there is: the login

    Task<StoredSecret> SecureRead(MayAsk mayAsk);
    Task<bool> SecureWrite(std::string secret, MayAsk mayAsk);
    Task<bool> SecureDelete(MayAsk mayAsk);

    Task<std::string> DeviceName();

    Task<AutoStartStatus> GetAutoStartStatus();
    Task<AutoStartStatus> SetAutoStart(bool isEnabled);  // what is really there afterwards

    Task<bool> OpenBrowser(std::string url);

    // Brings the process that stands by in this session to the front.
    Task<bool> ActivateOtherInstance(int64_t pid);

    // For when the backend has become too new for this program: whether a newer one lies in its place by now,
    // and can start. True when it has been started: this one then ends.
    Task<bool> HasNewerVersion();
    Task<bool> StartNewerVersion();

private:
    // Logged when it is an error, as "secureRead(hostTokens) 실패: CODE".
    Task<MethodAnswer> Ask(std::string method, rcjson::Object arguments, std::string name);

    MethodChannel::End& channel_;
};

}  // namespace rc
