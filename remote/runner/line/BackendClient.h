// Asks the remote-control backend for a session, and gives a secret for it that can be used once. One
// question at a time: a new one takes the place of the one before. UI thread.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "remote/common/Json.h"
#include "remote/runner/line/ExchangeResult.h"

namespace rc {

class BackendClient {
public:
    BackendClient();
    ~BackendClient();  // Cancel()

    // Called once, never before the question has returned, and not at all after Cancel().
    using OnResult = std::function<void(const ExchangeResult& result)>;

    // The base URL is the backend's https address, with or without a path. The nonce is a host's or a
    // viewer's; a guest comes with a connect code, or gets one.
    void BackendExchange(const std::string& baseUrl, const std::string& nonce, OnResult onResult);
    void BackendGuestExchange(const std::string& baseUrl, const std::string& connectCode, OnResult onResult);
    void BackendGuestHosts(const std::string& baseUrl, OnResult onResult);

    void Cancel();

private:
    struct Question;
    void PostBackendJson(const std::string& baseUrl, const std::string& path, rcjson::Object body,
                         OnResult onResult);

    std::unique_ptr<Question> question_;
};

}  // namespace rc
