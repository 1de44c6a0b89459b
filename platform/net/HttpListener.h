// Answers this user's other programs on this machine by HTTP: at 127.0.0.1 only, on a port that the system
// chooses. Those of other users get no answer. For a page of our own that fetches something, or a browser in
// which the user signs in.
#pragma once

#include <asio/awaitable.hpp>
#include <asio/ip/tcp.hpp>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/net/HttpMessages.h"
#include "platform/net/NetworkThread.h"

// One request, and the way to its answer. On the listener's thread.
class HttpExchange {
public:
    const std::string& GetMethod() const { return method_; }
    const std::string& GetTarget() const { return target_; }  // "/path?query", as it came
    std::string_view GetHeader(std::string_view name) const { return FindHeader(headers_, name); }

    // The whole answer.
    asio::awaitable<void> Answer(int status, std::string_view contentType, std::string_view body);

    // Sends a browser on, with a cookie.
    asio::awaitable<void> Redirect(std::string_view address, std::string_view cookie);

    // An answer that goes on until the exchange ends. Write() waits until the reader has room. Both are false
    // when he has gone.
    asio::awaitable<bool> Begin(std::string_view contentType);
    asio::awaitable<bool> Write(std::string_view part);

private:
    friend class HttpListener;
    explicit HttpExchange(asio::ip::tcp::socket socket) : socket_(std::move(socket)) {}
    asio::awaitable<bool> ReadRequest();
    asio::awaitable<bool> WriteHead(int status, std::string_view contentType, std::string_view headers);

    asio::ip::tcp::socket socket_;
    std::string method_;
    std::string target_;
    HttpHeaders headers_;
    bool isAnswered_ = false;
};

class HttpListener {
public:
    // Each exchange ends with its coroutine. Without an answer, its reader gets 404.
    using Handler = std::function<asio::awaitable<void>(HttpExchange& exchange)>;

    explicit HttpListener(Handler handler);

    // 0 when none could be had.
    uint16_t GetPort() const { return port_; }

    // Where the handler runs. It ends with the listener, and with it all exchanges, wherever they stand.
    NetworkThread& GetThread() { return thread_; }

private:
    asio::awaitable<void> Accept(asio::ip::tcp::acceptor acceptor);
    asio::awaitable<void> Serve(asio::ip::tcp::socket socket);

    const Handler handler_;
    uint16_t port_ = 0;
    NetworkThread thread_;
};
