// A TLS server on 127.0.0.1 for tests: each connection has a thread of its own, on which the test's function
// talks to the client with plain blocking calls.
#pragma once

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/ssl/context.hpp>
#include <asio/ssl/stream.hpp>
#include <functional>
#include <list>
#include <string>
#include <string_view>
#include <thread>

#include "tests/local_server/Authority.h"

class LocalServer {
public:
    class Connection {
    public:
        // Calls that fail because the client is gone throw; the server catches that.
        void Write(std::string_view bytes);
        std::string ReadRecord();
        std::string Read(size_t size);
        std::string ReadUntil(std::string_view end);  // the end included

        // One HTTP request, its body included; throws when the client closes.
        struct Request {
            std::string head;
            std::string body;
        };
        Request ReadRequest();

        // Ends TLS in good order. A connection whose function just returns is closed without a word.
        void SayGoodbye();

        // Ends the connection so that the client sees an error.
        void Reset();

        // From now on nothing reaches this end, and the client isn't told: as when a cable is pulled.
        void FallSilent();

        int GetNumber() const { return number_; }  // 0 for the server's first connection

    private:
        friend class LocalServer;
        Connection(asio::ip::tcp::socket socket, asio::ssl::context& context, int number)
            : stream_(std::move(socket), context), number_(number) {}

        asio::ssl::stream<asio::ip::tcp::socket> stream_;
        std::string waiting_;
        int number_;
        std::thread thread_;
    };

    explicit LocalServer(std::function<void(Connection&)> serve,
                         const ServerCertificate& certificate = Authority::GetTrusted().Issue("localhost"));
    ~LocalServer();

    // From the next connection on, clients must show a certificate.
    void AskForCertificates();

    uint16_t GetPort() const { return port_; }
    std::string GetOrigin() const { return "https://localhost:" + std::to_string(port_); }

private:
    void Accept();
    void Serve(Connection& connection);

    const std::function<void(Connection&)> serve_;
    asio::io_context context_;
    asio::ssl::context tls_{asio::ssl::context::tls_server};
    asio::ip::tcp::acceptor acceptor_;
    uint16_t port_;
    std::list<Connection> connections_;
    std::thread thread_;
};
