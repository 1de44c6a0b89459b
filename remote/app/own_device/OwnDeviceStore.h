// What standing by keeps in the own-device folder, and which process of this user may do it. One for the
// whole program: controllers come and go. UI thread; files are read and written on a worker.
#pragma once

#include <QString>
#include <memory>
#include <optional>
#include <string>

#include "platform/Task.h"
#include "remote/app/own_device/HostTokens.h"
#include "remote/app/own_device/OwnDeviceNative.h"
#include "remote/app/own_device/OwnDeviceProfile.h"
#include "remote/app/own_device/PairRequest.h"
#include "remote/app/own_device/WaitLock.h"

namespace rc {

// The login, as far as the keyring tells it.
struct StoredLogin {
    bool isRefused = false;  // it is locked, or doesn't answer: nobody knows whether there is one
    std::optional<HostTokens> tokens{};
};

class OwnDeviceStore {
public:
    explicit OwnDeviceStore(OwnDeviceNative& native, const QString& folder = GetDefaultFolder());
    static QString GetDefaultFolder();

    // ---- The login, in the keyring

    Task<StoredLogin> LoadTokens(MayAsk mayAsk);
    Task<bool> SaveTokens(HostTokens tokens, MayAsk mayAsk);
    Task<bool> DeleteTokens(MayAsk mayAsk);

    // ---- The profile

    // Nothing when there is none, or a damaged one.
    Task<std::optional<OwnDeviceProfile>> FindProfile();

    // That gives way to a new one: this PC is a new device then.
    Task<OwnDeviceProfile> LoadProfile();
    Task<bool> SaveProfile(OwnDeviceProfile profile);

    // ---- "own_device_pair.json", by which another program may hand over a code

    bool HasPairRequest() const;

    // It is gone then. Of several processes that try, one gets it.
    Task<std::optional<PairRequest>> TakePairRequest();

    // What processes that died over it have left, 32 files at most. For whoever holds the wait lock.
    Task<int> SweepPairClaims();

    // ---- The right to stand by

    // Null when another process has it. A holder in this process is on his way out: this waits for his end.
    // Throws WaitLockUnavailable.
    Task<std::unique_ptr<WaitLock>> AcquireWaitLock();

    // The process that has it; 0 when nobody knows.
    Task<int64_t> GetWaitLockOwnerPid();

private:
    OwnDeviceNative& native_;
    const QString folder_;
    Signal isFree_ = Signal::Fired();  // of holders in this process
    int lastClaim_ = 0;
    bool claimFailureLogged_ = false;
};

}  // namespace rc
