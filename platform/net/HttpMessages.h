// What goes through the pool of HTTP connections (HttpPool.h): a request, and its answer.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

// The value of the first header of that name, in whatever case; empty without one.
std::string_view FindHeader(const HttpHeaders& headers, std::string_view name);

struct HttpAnswer {
    int status = 0;  // 0: there is no whole answer, and the failure says why
    HttpHeaders headers;
    std::string body;

    struct Failure {
        int code = 0;  // libcurl's CURLcode
        std::string text;

        bool isSent = false;  // a connection stood, and the server may have acted on the request

        // How far the answer had come.
        int status = 0;
        int64_t received = 0;
        int64_t expected = -1;  // by its Content-Length; -1 without one
    } failure;

    std::string_view GetHeader(std::string_view name) const { return FindHeader(headers, name); }
};

// Whether the whole answer is here, with a status from 200 to 299.
inline bool IsSuccess(const HttpAnswer& answer) {
    return answer.status >= 200 && answer.status <= 299;
}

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
