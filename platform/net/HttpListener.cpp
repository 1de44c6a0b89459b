#include "platform/net/HttpListener.h"

#include <QByteArray>
#include <QDebug>
#include <asio/buffer.hpp>
#include <asio/experimental/as_tuple.hpp>
#include <asio/experimental/awaitable_operators.hpp>
#include <asio/read_until.hpp>
#include <asio/steady_timer.hpp>
#include <asio/use_awaitable.hpp>
#include <asio/write.hpp>
#include <chrono>
#include <sstream>

#include "platform/net/ConnectionOwner.h"

using asio::ip::tcp;

namespace {

constexpr size_t kLongestRequest = 64 * 1024;
constexpr std::chrono::seconds kRequestLimit(10);

constexpr auto kAsValue = asio::experimental::as_tuple(asio::use_awaitable);

}  // namespace

asio::awaitable<void> HttpExchange::Answer(int status, std::string_view contentType, std::string_view body) {
    const std::string length = "Content-Length: " + std::to_string(body.size()) + "\r\n";
    if (co_await WriteHead(status, contentType, length)) co_await Write(body);
}

asio::awaitable<void> HttpExchange::Redirect(std::string_view address, std::string_view cookie) {
    std::ostringstream headers;
    headers << "Location: " << address << "\r\nSet-Cookie: " << cookie << "\r\nContent-Length: 0\r\n";
    const std::string text = headers.str();
    co_await WriteHead(302, "text/html", text);
}

asio::awaitable<bool> HttpExchange::Begin(std::string_view contentType) {
    return WriteHead(200, contentType, {});
}

asio::awaitable<bool> HttpExchange::Write(std::string_view part) {
    const auto [error, written] = co_await asio::async_write(socket_, asio::buffer(part), kAsValue);
    co_return !error;
}

asio::awaitable<bool> HttpExchange::WriteHead(int status, std::string_view contentType,
                                              std::string_view headers) {
    isAnswered_ = true;
    std::ostringstream head;
    head << "HTTP/1.1 " << status << " \r\nContent-Type: " << contentType << "\r\n"
         << headers << "Cache-Control: no-store\r\nConnection: close\r\n\r\n";
    const std::string text = head.str();
    co_return co_await Write(text);
}

// False when nobody asks anything, or something that is no request.
asio::awaitable<bool> HttpExchange::ReadRequest() {
    using namespace asio::experimental::awaitable_operators;
    std::string request;
    asio::steady_timer limit(socket_.get_executor(), kRequestLimit);
    const auto outcome =
        co_await (asio::async_read_until(socket_, asio::dynamic_buffer(request, kLongestRequest), "\r\n\r\n",
                                         kAsValue) ||
                  limit.async_wait(kAsValue));
    if (outcome.index() != 0 || std::get<0>(std::get<0>(outcome))) co_return false;
    std::istringstream lines(request);
    lines >> method_ >> target_;
    for (std::string line; std::getline(lines, line);) {
        const size_t colon = line.find(':');
        if (colon == std::string::npos) continue;
        const QByteArray value = QByteArray::fromStdString(line.substr(colon + 1)).trimmed();
        headers_.emplace_back(line.substr(0, colon), value.toStdString());
    }
    co_return target_.starts_with('/');
}

HttpListener::HttpListener(Handler handler) : handler_(std::move(handler)) {
    try {
        tcp::acceptor acceptor(thread_.GetExecutor(), tcp::endpoint(asio::ip::address_v4::loopback(), 0));
        port_ = acceptor.local_endpoint().port();
        thread_.Start(Accept(std::move(acceptor)));
    } catch (const std::system_error& error) {
        qWarning("Can't listen on this machine: %s", error.what());
    }
}

asio::awaitable<void> HttpListener::Accept(tcp::acceptor acceptor) {
    while (true) {
        auto [error, socket] = co_await acceptor.async_accept(kAsValue);
        if (!error) {
            asio::error_code ignored;
            socket.set_option(tcp::no_delay(true), ignored);  // the end of an answer is never held back
            thread_.Start(Serve(std::move(socket)));
            continue;
        }
        // Out of descriptors, say. They come back.
        asio::steady_timer pause(acceptor.get_executor(), std::chrono::seconds(1));
        co_await pause.async_wait(kAsValue);
    }
}

asio::awaitable<void> HttpListener::Serve(tcp::socket socket) {
    if (!IsOfThisUser(socket)) co_return;
    HttpExchange exchange(std::move(socket));
    if (!co_await exchange.ReadRequest()) co_return;
    co_await handler_(exchange);
    if (!exchange.isAnswered_) co_await exchange.Answer(404, "text/plain", {});
}
