// A server that sends chats to one client as fast as it can: each frame a TLS record of its own, as a server
// sends pushes, but many records to a write, so that the client is what limits the speed.
#pragma once

#include <openssl/ssl.h>

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/ssl/context.hpp>
#include <cstdint>
#include <functional>
#include <string>
#include <thread>

class FrameSender {
public:
    static constexpr size_t kFrameSize = 200;

    // `serve` runs on a thread of the sender's own as soon as there is a client; the connection lasts as long
    // as the sender.
    explicit FrameSender(std::function<void(FrameSender&)> serve);
    ~FrameSender();

    uint16_t GetPort() const { return acceptor_.local_endpoint().port(); }

    void Send(int frames);

private:
    void Accept();
    void Flush();

    asio::io_context context_;
    asio::ssl::context tls_{asio::ssl::context::tls_server};
    asio::ip::tcp::acceptor acceptor_{context_, {asio::ip::address_v4::loopback(), 0}};
    asio::ip::tcp::socket socket_{context_};
    SSL* ssl_ = nullptr;
    BIO* encrypted_ = nullptr;
    std::thread thread_;
};
