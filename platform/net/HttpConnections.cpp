#include "platform/net/HttpConnections.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

using std::chrono::steady_clock;

void HttpConnections::Serve(CURL* request) {
    curl_easy_setopt(request, CURLOPT_OPENSOCKETFUNCTION, &OnOpen);
    curl_easy_setopt(request, CURLOPT_OPENSOCKETDATA, &sockets_);
    curl_easy_setopt(request, CURLOPT_CLOSESOCKETFUNCTION, &OnClose);
    curl_easy_setopt(request, CURLOPT_CLOSESOCKETDATA, &sockets_);
    if (oldest_ == steady_clock::time_point()) return;
    // libcurl counts a connection's age in whole seconds, and 0 means that any age will do.
    const auto age = std::chrono::duration_cast<std::chrono::seconds>(steady_clock::now() - oldest_);
    const long oldest = age.count() - 1;
    curl_easy_setopt(request, CURLOPT_FRESH_CONNECT, oldest < 1 ? 1L : 0L);
    curl_easy_setopt(request, CURLOPT_MAXLIFETIME_CONN, std::max(oldest, 0L));
}

// libcurl takes a connection for alive on which the server's goodbye waits to be read. Between two answers
// nothing else can come in.
bool HttpConnections::Use(int localPort) {
    for (auto& [socket, wasUsed] : sockets_) {
        sockaddr_in6 address{};  // the port lies at the same place in both kinds
        socklen_t size = sizeof address;
        getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
        if (ntohs(address.sin6_port) != localPort) continue;
        pollfd incoming{socket, POLLIN, 0};
        if (std::exchange(wasUsed, true) && poll(&incoming, 1, 0) == 1) return false;
    }
    return true;
}

curl_socket_t HttpConnections::OnOpen(void* sockets, curlsocktype, curl_sockaddr* address) {
    const int opened = socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
    if (opened >= 0) static_cast<Sockets*>(sockets)->emplace(opened, false);
    return opened;
}

int HttpConnections::OnClose(void* sockets, curl_socket_t socket) {
    static_cast<Sockets*>(sockets)->erase(socket);
    return close(socket);
}
