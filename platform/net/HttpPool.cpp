#include "platform/net/HttpPool.h"

#include <signal.h>
#include <strings.h>

#include "platform/net/HttpConnections.h"
#include "platform/net/HttpTransfer.h"

std::string_view FindHeader(const HttpHeaders& headers, std::string_view name) {
    for (const auto& [key, value] : headers) {
        if (key.size() == name.size() && strncasecmp(key.data(), name.data(), name.size()) == 0) return value;
    }
    return {};
}

HttpPool::HttpPool() : connections_(std::make_unique<HttpConnections>()) {
    thread_ = std::thread([this] { Run(); });
}

HttpPool::~HttpPool() {
    Post([this] { isEnding_ = true; });
    thread_.join();
}

HttpPool::Id HttpPool::Send(HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
    const Id id = ++lastId_;
    auto transfer =
        std::make_shared<HttpTransfer>(id, std::move(request), std::move(onAnswer), *connections_);
    Post([this, transfer = std::move(transfer)]() mutable { Begin(std::move(transfer)); });
    return id;
}

void HttpPool::Cancel(Id id) {
    Post([this, id] { transfers_.erase(id); });
}

void HttpPool::CancelAll() {
    Post([this] { transfers_.clear(); });
}

void HttpPool::ForgetConnections() {
    Post([this] { connections_->Forget(); });
}

void HttpPool::Post(std::function<void()> call) {
    // Waking under the lock, since this may be the call that ends the thread and its connections.
    const std::lock_guard guard(lock_);
    posted_.push_back(std::move(call));
    curl_multi_wakeup(connections_->GetMulti());
}

void HttpPool::Run() {
    // OpenSSL may write to a closed connection, and the signal for that would end the program.
    sigset_t brokenPipe;
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);

    while (!isEnding_) {
        int running = 0;
        curl_multi_perform(connections_->GetMulti(), &running);
        DeliverAnswers();
        curl_multi_poll(connections_->GetMulti(), nullptr, 0, 60'000, nullptr);
        RunPostedCalls();
    }
    transfers_.clear();
    connections_.reset();
}

void HttpPool::RunPostedCalls() {
    std::vector<std::function<void()>> calls;
    {
        const std::lock_guard guard(lock_);
        calls.swap(posted_);
    }
    for (const auto& call : calls) call();
}

void HttpPool::Begin(std::shared_ptr<HttpTransfer> transfer) {
    if (transfer->Start()) {
        transfers_.emplace(transfer->GetId(), std::move(transfer));
    } else {
        transfer->Finish(CURLE_URL_MALFORMAT);
    }
}

void HttpPool::DeliverAnswers() {
    int waiting = 0;
    while (const CURLMsg* message = curl_multi_info_read(connections_->GetMulti(), &waiting)) {
        const CURLcode result = message->data.result;
        HttpTransfer* transfer = nullptr;
        curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &transfer);
        if (transfer->StartAgain(result)) continue;
        const auto finished = transfers_.extract(transfer->GetId());
        transfer->Finish(result);
    }
}
