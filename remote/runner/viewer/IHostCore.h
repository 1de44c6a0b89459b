// What launches need to know of the other side of this program, which shows this PC to somebody. UI thread.
#pragma once

#include <string>

namespace rc {

class IHostCore {
public:
    virtual ~IHostCore() = default;

    virtual bool IsRunning() const = 0;

    // Keeps what a host launch has brought until the screens start the session.
    virtual void SetPendingNonce(const std::string& nonce) = 0;

    // Ends a session that runs, and forgets the nonce.
    virtual void Stop() = 0;
};

}  // namespace rc
