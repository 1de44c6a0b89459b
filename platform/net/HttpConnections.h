// The connections that a pool keeps: libcurl holds them, and we know their sockets. Belongs to the pool's
// thread, except for waking it.
#pragma once

#include <curl/curl.h>

#include <chrono>
#include <map>

class HttpConnections {
public:
    HttpConnections() : multi_(curl_multi_init()) {}
    ~HttpConnections() { curl_multi_cleanup(multi_); }
    HttpConnections(const HttpConnections&) = delete;
    HttpConnections& operator=(const HttpConnections&) = delete;

    CURLM* GetMulti() const { return multi_; }

    // From now on no request uses a connection that was made before.
    void Forget() { oldest_ = std::chrono::steady_clock::now(); }

    // Prepares a request that will take one of them, or make one.
    void Serve(CURL* request);

    // Called when a request is about to be sent on the connection that begins at this port of ours: false
    // when the server has closed it since its last answer.
    bool Use(int localPort);

private:
    using Sockets = std::map<curl_socket_t, bool>;  // whether it has served a request
    static curl_socket_t OnOpen(void* sockets, curlsocktype, curl_sockaddr* address);
    static int OnClose(void* sockets, curl_socket_t socket);

    CURLM* const multi_;
    Sockets sockets_;
    std::chrono::steady_clock::time_point oldest_;
};
