// HTTP requests over one pool of connections, which are kept and used again, so that a call costs one round
// trip and no new handshake. HTTPS servers must show a certificate that a trusted root vouches for.
//
// Send, Cancel and the rest may be called on any thread and never wait. All callbacks run on the pool's own
// thread and hold up every other request while they do: who works long or writes files there takes a pool of
// his own.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "platform/net/HttpUrl.h"

class HttpConnections;
class HttpTransfer;

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

struct HttpAnswer {
    int status = 0;  // 0: there is no whole answer, and the failure says why
    HttpHeaders headers;
    std::string body;

    struct Failure {
        int code = 0;  // libcurl's CURLcode
        std::string text;

        // How far the answer had come.
        int status = 0;
        int64_t received = 0;
        int64_t expected = -1;  // by its Content-Length; -1 without one
    } failure;

    // The value of the first header of that name, in whatever case; empty without one.
    std::string_view GetHeader(std::string_view name) const;
};

struct HttpRequest {
    std::string method = "GET";
    std::string origin{};      // where to: scheme, host and port, and nothing else
    std::string target = "/";  // what there: path and query. It can't lead to another host.
    HttpHeaders headers{};
    std::string body{};

    // GET, HEAD and POST follow them, never from https to http, and the Authorization header stays with the
    // first host. Other methods get the redirect as their answer.
    enum class Redirects { Follow, HandOver } redirects = Redirects::Follow;

    struct Limits {
        std::chrono::milliseconds connect{15000};  // look-up and handshake included
        std::chrono::seconds silence{60};          // without a byte in either direction
        std::chrono::milliseconds whole{0};        // from sending to the last byte; 0: none
    } limits{};

    // For bodies too large for memory. The reader fills the buffer and returns how much it put there, 0 at
    // the end; the writer gets the answer's bytes in place of `body`, with status and headers already there,
    // and returns false to break off.
    std::function<size_t(char* buffer, size_t size)> readBody{};
    int64_t readBodySize = 0;
    std::function<bool(const HttpAnswer& begun, std::string_view bytes)> writeBody{};
};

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

    // After sleep or a change of the network: connections from before may look alive and lead nowhere, so new
    // requests don't use them.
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
