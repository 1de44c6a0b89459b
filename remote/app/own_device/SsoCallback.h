// Where the browser comes back to from a sign-in: a port of this PC that is open as long as this object.
// Other programs and pages can knock there, too; only who knows the state is let in, and only once. UI
// thread.
#pragma once

#include <QUrlQuery>
#include <string>

#include "platform/Awaiters.h"
#include "platform/net/HttpListener.h"

namespace rc {

class SsoCallback {
public:
    explicit SsoCallback(std::string state) : state_(std::move(state)) {}

    uint16_t GetPort() const { return listener_.GetPort(); }  // 0 when none could be had
    std::string GetAddress() const;

    const Signal& HasCome() const { return hasCome_; }

    // What the browser has brought, decoded; empty when there is no such thing.
    std::string Get(const char* name) const;

private:
    asio::awaitable<void> Answer(HttpExchange& exchange);

    const std::string state_;
    QUrlQuery query_;
    Signal hasCome_;
    bool isTaken_ = false;  // on the listener's thread
    UiAnchor anchor_;
    HttpListener listener_{[this](HttpExchange& exchange) { return Answer(exchange); }};  // ends first
};

}  // namespace rc
