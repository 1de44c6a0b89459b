// One request on its way through libcurl, and its answer as it grows. Used by the pool alone, on its thread.
#pragma once

#include <curl/curl.h>

#include <functional>
#include <string>

#include "platform/net/HttpConnections.h"
#include "platform/net/HttpPool.h"

class HttpTransfer {
public:
    HttpTransfer(HttpPool::Id id, HttpRequest request, std::function<void(HttpAnswer)> onAnswer,
                 HttpConnections& connections);
    ~HttpTransfer();  // breaks off what is under way
    HttpTransfer(const HttpTransfer&) = delete;
    HttpTransfer& operator=(const HttpTransfer&) = delete;

    HttpPool::Id GetId() const { return id_; }

    // False when the request can't be sent as it is.
    bool Start();

    // Starts anew when it ended before anything was sent, because the server had closed the kept connection.
    bool StartAgain(CURLcode result);

    // Calls whoever waits for the answer.
    void Finish(CURLcode result);

private:
    template <typename Value>
    void Set(CURLoption option, Value value) {
        curl_easy_setopt(easy_, option, value);
    }
    bool IsSafeToRepeat() const;
    bool SetHeaders();
    void SetMethodAndBody();
    void SetProtocol(const std::string& url);
    void SetLimits();

    // Called by libcurl.
    static int OnSending(void* transfer, char*, char*, int, int localPort);
    static size_t OnReadBody(char* buffer, size_t, size_t size, void* transfer);
    static size_t OnHeader(char*, size_t, size_t size, void* transfer);
    static size_t OnBody(char* bytes, size_t, size_t size, void* transfer);

    int GetStatus() const;  // of the last answer; 0 before there is one
    void NoteStatusAndHeaders();
    HttpAnswer::Failure DescribeFailure(CURLcode result) const;

    const HttpPool::Id id_;
    const HttpRequest request_;
    const std::function<void(HttpAnswer)> onAnswer_;
    HttpAnswer answer_;

    HttpConnections& connections_;
    CURL* easy_ = nullptr;
    curl_slist* headers_ = nullptr;
    char problem_[CURL_ERROR_SIZE] = "";
    std::string ownProblem_;  // why we broke off ourselves
    enum class Progress { Unsent, Unanswered, Answered } progress_ = Progress::Unsent;
    int64_t readSize_ = 0;
};
