// Sends the browser to a sign-in, and is where it comes back to: a port of this PC that is open as long as
// this object. UI thread.
//
// Every user of the PC can see the address that a browser is started with, so that is the bare port. Only
// this user's programs are served there. But they also ask for what others want them to: the messenger, for a
// link in a chat; the browser, for a page of a stranger. So each visitor gets a state of his own, and brings
// it back with the cookie that he got beside it.
#pragma once

#include <QUrlQuery>
#include <functional>
#include <map>
#include <string>

#include "platform/Awaiters.h"
#include "platform/net/HttpListener.h"

namespace rc {

class SsoCallback {
public:
    // The address of the sign-in that comes back to that one, with that state. On a thread of its own.
    using MakeLoginUrl =
        std::function<std::string(const std::string& returnAddress, const std::string& state)>;
    explicit SsoCallback(MakeLoginUrl makeLoginUrl) : makeLoginUrl_(std::move(makeLoginUrl)) {}

    uint16_t GetPort() const { return listener_.GetPort(); }  // 0 when none could be had
    std::string GetEntrance() const;                          // what the browser is to open
    std::string GetReturnAddress() const;

    const Signal& HasCome() const { return hasCome_; }

    // What the browser has brought, decoded; empty when there is no such thing.
    std::string Get(const char* name) const;

private:
    std::string GetHost() const { return "127.0.0.1:" + std::to_string(GetPort()); }
    asio::awaitable<void> Answer(HttpExchange& exchange);
    asio::awaitable<void> SendToLogin(HttpExchange& exchange);
    bool IsExpected(const HttpExchange& exchange, const std::string& state) const;

    const MakeLoginUrl makeLoginUrl_;
    QUrlQuery query_;
    Signal hasCome_;
    UiAnchor anchor_;

    // ---- On the listener's thread
    std::map<std::string, std::string> states_;  // by cookie
    bool isTaken_ = false;

    HttpListener listener_{[this](HttpExchange& exchange) { return Answer(exchange); }};  // ends first
};

}  // namespace rc
