// HTTP requests over one pool of connections, which are kept and used again, so that a call costs one round
// trip and no new handshake. HTTPS servers must show a certificate that a trusted root vouches for.
//
// Send, Cancel and the rest may be called on any thread and never wait. All callbacks run on the pool's own
// thread and hold up every other request while they do: who works long or writes files there takes a pool of
// his own.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/net/HttpMessages.h"

class HttpConnections;
class HttpTransfer;

class HttpPool {
public:
    HttpPool();

    // Ends every request without an answer. Waits for a callback that runs now, never for the network.
    ~HttpPool();
    HttpPool(const HttpPool&) = delete;
    HttpPool& operator=(const HttpPool&) = delete;

    // The answer may come before this returns. Nothing but GET and HEAD is ever sent a second time by itself:
    // when a kept connection turns out to be closed, the request fails.
    using Id = uint64_t;  // never 0
    Id Send(HttpRequest request, std::function<void(HttpAnswer)> onAnswer);

    // The callbacks of a cancelled request are not called any more, except for one that runs now.
    void Cancel(Id id);
    void CancelAll();

    // After sleep, a change of the network or the loss of another line: connections from before may look
    // alive and lead nowhere, so new requests don't use them.
    void ForgetConnections();

private:
    void Post(std::function<void()> call);

    // On the pool's thread:
    void Run();
    void RunPostedCalls();
    void Begin(std::shared_ptr<HttpTransfer> transfer);
    void DeliverAnswers();

    std::atomic<Id> lastId_ = 0;
    std::mutex lock_;
    std::vector<std::function<void()>> posted_;

    std::unique_ptr<HttpConnections> connections_;
    std::map<Id, std::shared_ptr<HttpTransfer>> transfers_;
    bool isEnding_ = false;
    std::thread thread_;
};
