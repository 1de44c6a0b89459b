// What launches need to know of the other side of this program, which shows this PC to somebody. UI thread.
#pragma once

#include <string>

#include "remote/runner/line/ExchangeResult.h"

namespace rc {

class IHostCore {
public:
    virtual ~IHostCore() = default;

    virtual bool IsRunning() const = 0;

    // Keeps what a host launch has brought until the screens start the session.
    virtual void SetPendingNonce(const std::string& nonce) = 0;

    // Ends a session that runs, and forgets the nonce.
    virtual void Stop() = 0;

    // The backend at that address wants a newer version of this program: tells the screens, which then offer
    // it.
    virtual void NoteUpdate(const std::string& baseUrl, const ExchangeResult& refusal) = 0;
};

}  // namespace rc
