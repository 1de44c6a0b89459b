#include "tests/local_server/LocalServer.h"

#include <linux/filter.h>
#include <sys/socket.h>

#include <algorithm>
#include <asio/buffer.hpp>
#include <asio/ssl/impl/src.hpp>
#include <asio/write.hpp>

using asio::ip::tcp;

void LocalServer::Connection::Write(std::string_view bytes) {
    asio::write(stream_, asio::buffer(bytes));
}

std::string LocalServer::Connection::ReadRecord() {
    std::string bytes(16384, '\0');
    bytes.resize(stream_.read_some(asio::buffer(bytes)));
    return bytes;
}

std::string LocalServer::Connection::Read(size_t size) {
    while (waiting_.size() < size) waiting_ += ReadRecord();
    std::string read = waiting_.substr(0, size);
    waiting_.erase(0, size);
    return read;
}

std::string LocalServer::Connection::ReadUntil(std::string_view end) {
    size_t found;
    while ((found = waiting_.find(end)) == std::string::npos) waiting_ += ReadRecord();
    return Read(found + end.size());
}

LocalServer::Connection::Request LocalServer::Connection::ReadRequest() {
    Request request{ReadUntil("\r\n\r\n"), ""};
    const std::string_view name = "Content-Length: ";
    const size_t length = request.head.find(name);
    if (length != std::string::npos)
        request.body = Read(std::stoul(request.head.substr(length + name.size())));
    return request;
}

void LocalServer::Connection::SayGoodbye() {
    asio::error_code ignored;
    stream_.shutdown(ignored);
}

void LocalServer::Connection::Reset() {
    // Unlike closing, this leaves the descriptor to the server, which still uses it from other threads.
    const sockaddr nobody{AF_UNSPEC, {}};
    connect(stream_.next_layer().native_handle(), &nobody, sizeof nobody);
}

void LocalServer::Connection::FallSilent() {
    sock_filter dropAll{BPF_RET | BPF_K, 0, 0, 0};
    const sock_fprog program{1, &dropAll};
    setsockopt(stream_.next_layer().native_handle(), SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program);
}

LocalServer::LocalServer(std::function<void(Connection&)> serve, const ServerCertificate& certificate)
    : serve_(std::move(serve)),
      acceptor_(context_, tcp::endpoint(asio::ip::address_v4::loopback(), 0)),
      port_(acceptor_.local_endpoint().port()) {
    tls_.use_certificate(asio::buffer(certificate.certificate), asio::ssl::context::pem);
    tls_.use_private_key(asio::buffer(certificate.key), asio::ssl::context::pem);
    thread_ = std::thread([this] { Accept(); });
}

LocalServer::~LocalServer() {
    shutdown(acceptor_.native_handle(), SHUT_RDWR);
    thread_.join();
    for (Connection& connection : connections_) {
        shutdown(connection.stream_.next_layer().native_handle(), SHUT_RDWR);
        connection.thread_.join();
    }
}

void LocalServer::AskForCertificates() {
    tls_.set_verify_mode(asio::ssl::verify_peer | asio::ssl::verify_fail_if_no_peer_cert);
}

void LocalServer::Accept() {
    while (true) {
        asio::error_code closed;
        tcp::socket socket = acceptor_.accept(closed);
        if (closed) return;
        socket.set_option(tcp::no_delay(true));
        Connection& connection = connections_.emplace_back(
            Connection(std::move(socket), tls_, static_cast<int>(connections_.size())));
        connection.thread_ = std::thread([this, &connection] { Serve(connection); });
    }
}

void LocalServer::Serve(Connection& connection) {
    try {
        connection.stream_.handshake(asio::ssl::stream_base::server);
        serve_(connection);
    } catch (const std::system_error&) {
        // The client has gone.
    }
    shutdown(connection.stream_.next_layer().native_handle(), SHUT_RDWR);
}
