#include "bench/remote-line/Forwarder.h"

#include <asio/buffer.hpp>
#include <asio/write.hpp>

#include "platform/net/WireFrame.h"
#include "remote/runner/line/RelayChannel.h"
#include "tests/local_server/Authority.h"

using asio::ip::tcp;

Forwarder::Forwarder() {
    const ServerCertificate certificate = Authority::GetTrusted().Issue("localhost");
    tls_.use_certificate(asio::buffer(certificate.certificate), asio::ssl::context::pem);
    tls_.use_private_key(asio::buffer(certificate.key), asio::ssl::context::pem);
    thread_ = std::thread([this] {
        const auto one = Accept(), other = Accept();
        std::thread back(&Forward, std::ref(*other), std::ref(*one));
        Forward(*one, *other);
        back.join();
    });
}

Forwarder::~Forwarder() {
    thread_.join();
}

std::unique_ptr<Forwarder::Connection> Forwarder::Accept() {
    auto connection = std::make_unique<Connection>(acceptor_.accept(), tls_.native_handle());
    connection->Read();
    connection->Write(MakeWireFrame(rc::RC_HELLO, 1, R"({"errorCode":0})").value());
    return connection;
}

void Forwarder::Forward(Connection& from, Connection& to) {
    for (std::string_view bytes; !(bytes = from.Read()).empty();) to.Write(bytes);
    to.Close();
}

Forwarder::Connection::Connection(tcp::socket socket, SSL_CTX* context)
    : socket_(std::move(socket)), ssl_(SSL_new(context)) {
    socket_.set_option(tcp::no_delay(true));
    SSL_set_fd(ssl_, socket_.native_handle());
    if (SSL_accept(ssl_) != 1) std::abort();
    SSL_set_bio(ssl_, received_, toSend_);
}

std::string_view Forwarder::Connection::Read() {
    while (true) {
        asio::error_code end;
        const size_t size = socket_.read_some(asio::buffer(encrypted_), end);
        if (end) return {};
        const std::lock_guard lock(mutex_);
        BIO_write(received_, encrypted_.data(), size);
        size_t ready = 0, more = 0;
        while (SSL_read_ex(ssl_, decrypted_.data() + ready, decrypted_.size() - ready, &more)) ready += more;
        if (ready > 0) return {decrypted_.data(), ready};
        if (SSL_get_shutdown(ssl_) != 0) return {};
    }
}

void Forwarder::Connection::Write(std::string_view bytes) {
    std::vector<char> records;
    {
        const std::lock_guard lock(mutex_);
        SSL_write(ssl_, bytes.data(), bytes.size());
        records.resize(BIO_ctrl_pending(toSend_));
        BIO_read(toSend_, records.data(), records.size());
    }
    asio::error_code ignored;
    asio::write(socket_, asio::buffer(records), ignored);
}

void Forwarder::Connection::Close() {
    asio::error_code ignored;
    socket_.shutdown(tcp::socket::shutdown_both, ignored);
}
