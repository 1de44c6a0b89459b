// A relay that joins two connections: it accepts the HELLO of both, and from then on each gets what the other
// sends. It should never be what limits the speed.
#pragma once

#include <openssl/ssl.h>

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/ssl/context.hpp>
#include <memory>
#include <mutex>
#include <string_view>
#include <thread>
#include <vector>

class Forwarder {
public:
    Forwarder();
    ~Forwarder();  // both ends have closed by now

    uint16_t GetPort() const { return acceptor_.local_endpoint().port(); }

private:
    class Connection {
    public:
        Connection(asio::ip::tcp::socket socket, SSL_CTX* context);
        ~Connection() { SSL_free(ssl_); }

        std::string_view Read();  // empty at the end
        void Write(std::string_view bytes);
        void Close();

    private:
        asio::ip::tcp::socket socket_;
        std::mutex mutex_;  // for OpenSSL: one thread reads, another one writes
        SSL* const ssl_;
        BIO* const received_ = BIO_new(BIO_s_mem());
        BIO* const toSend_ = BIO_new(BIO_s_mem());
        std::vector<char> encrypted_ = std::vector<char>(256 * 1024);
        std::vector<char> decrypted_ = std::vector<char>(512 * 1024);
    };

    std::unique_ptr<Connection> Accept();
    static void Forward(Connection& from, Connection& to);

    asio::io_context context_;
    asio::ssl::context tls_{asio::ssl::context::tls_server};
    asio::ip::tcp::acceptor acceptor_{context_, {asio::ip::address_v4::loopback(), 0}};
    std::thread thread_;
};
