#include "platform/net/TlsStream.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/x509v3.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <asio/bind_cancellation_slot.hpp>
#include <asio/buffer.hpp>
#include <asio/cancellation_signal.hpp>
#include <asio/experimental/as_tuple.hpp>
#include <asio/local/connect_pair.hpp>
#include <asio/post.hpp>
#include <asio/steady_timer.hpp>
#include <asio/use_awaitable.hpp>
#include <functional>
#include <future>
#include <system_error>
#include <thread>

#include "platform/net/TrustedRoots.h"

using asio::ip::tcp;
using std::chrono::milliseconds;
using namespace std::chrono_literals;
using Reason = TlsEnd::Reason;

namespace {

constexpr size_t kReadSize = 64 * 1024;

constexpr size_t kRecordSize = SSL3_RT_MAX_PLAIN_LENGTH;

// As much as the socket is given at once: more costs no less, and would only take room.
constexpr size_t kSendSize = 8 * kRecordSize;

// An operation's outcome as a value: an error that is thrown would cost the caller a try block each time.
constexpr auto kAsValue = asio::experimental::as_tuple(asio::use_awaitable);

// Calls the function when it still lives after the limit.
class Alarm {
public:
    Alarm(const asio::io_context::executor_type& network, milliseconds limit, std::function<void()> ring)
        : timer_(network, limit) {
        timer_.async_wait(
            [life = std::weak_ptr<bool>(life_), ring = std::move(ring)](asio::error_code error) {
                if (!error && !life.expired()) ring();
            });
    }

private:
    std::shared_ptr<bool> life_ = std::make_shared<bool>();
    asio::steady_timer timer_;
};

SSL_CTX* GetClientContext() {
    static SSL_CTX* const context = [] {
        SSL_CTX* made = SSL_CTX_new(TLS_client_method());
        SSL_CTX_set_min_proto_version(made, TLS1_2_VERSION);
        SSL_CTX_set_options(made, SSL_OP_NO_RENEGOTIATION);
        SSL_CTX_set1_cert_store(made, GetTrustedRoots());
        SSL_CTX_set_verify(made, SSL_VERIFY_PEER, nullptr);
        SSL_CTX_set_read_ahead(made, 1);
        SSL_CTX_set_client_cert_cb(made, [](SSL* ssl, X509**, EVP_PKEY**) {
            *static_cast<bool*>(SSL_get_app_data(ssl)) = true;
            return 0;  // we have none
        });
        return made;
    }();
    return context;
}

// What OpenSSL would like to send goes to the function.
BIO* MakeOutlet(int (*take)(BIO*, const char*, int), void* receiver) {
    static BIO_METHOD* const method = [take] {
        BIO_METHOD* made = BIO_meth_new(BIO_TYPE_SOURCE_SINK, "outlet");
        BIO_meth_set_write(made, take);
        BIO_meth_set_ctrl(made,
                          [](BIO*, int command, long, void*) { return long{command == BIO_CTRL_FLUSH}; });
        return made;
    }();
    BIO* outlet = BIO_new(method);
    BIO_set_data(outlet, receiver);
    BIO_set_init(outlet, true);
    return outlet;
}

struct Descriptor {
    explicit Descriptor(int number) : number(number) {}
    ~Descriptor() { close(number); }
    const int number;
};

struct FoundAddresses {
    int error = 0;
    std::vector<tcp::endpoint> endpoints;
};

FoundAddresses FindAddresses(const std::string& host, uint16_t port, int family) {
    addrinfo hints{};
    hints.ai_family = family;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    FoundAddresses addresses{getaddrinfo(host.c_str(), nullptr, &hints, &found), {}};
    for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
        tcp::endpoint& endpoint = addresses.endpoints.emplace_back();
        endpoint.resize(entry->ai_addrlen);
        memcpy(endpoint.data(), entry->ai_addr, entry->ai_addrlen);
        endpoint.port(port);
    }
    if (found) freeaddrinfo(found);
    return addresses;
}

std::string DescribeError(int systemError) {
    return asio::error_code(systemError, asio::system_category()).message();
}

std::string DescribeTlsError(unsigned long error) {
    const char* reason = ERR_reason_error_string(error);
    return reason ? reason : "unknown TLS error";
}

}  // namespace

TlsStream::TlsStream(asio::io_context::executor_type network, Addresses addresses)
    : network_(network),
      addresses_(addresses),
      lookUp_(network),
      socket_(network),
      encrypted_(kReadSize),
      decrypted_(kReadSize) {}

TlsStream::~TlsStream() = default;

asio::awaitable<bool> TlsStream::Connect(std::string host, uint16_t port, ConnectLimits limits) {
    try {
        std::vector<tcp::endpoint> endpoints;
        if (!HasEnded()) endpoints = co_await LookUp(host, port, limits.lookUp);
        if (!HasEnded()) co_await ConnectSocket(std::move(endpoints), limits.connect);
        if (!HasEnded()) co_await ShakeHands(std::move(host), limits.handshake);
    } catch (const std::system_error& error) {  // the system has no thread or descriptor left
        End(Reason::Connect, error.code().value(), error.what());
    }
    co_return !HasEnded();
}

// A look-up can't be broken off, so it has a thread of its own that nobody waits for. The thread answers by
// closing its end of a pair of sockets, and touches nothing that may be gone by then.
asio::awaitable<std::vector<tcp::endpoint>> TlsStream::LookUp(std::string host, uint16_t port,
                                                              milliseconds limit) {
    const Alarm alarm(network_, limit, [this] { End(Reason::LookUp, ETIMEDOUT, DescribeError(ETIMEDOUT)); });
    asio::local::stream_protocol::socket otherSocket(network_);
    asio::local::connect_pair(lookUp_, otherSocket);
    auto otherEnd = std::make_unique<const Descriptor>(otherSocket.release());
    std::promise<FoundAddresses> promise;
    std::future<FoundAddresses> answer = promise.get_future();
    const int family = addresses_ == Addresses::All ? AF_UNSPEC : AF_INET;
    std::thread([=, promise = std::move(promise), otherEnd = std::move(otherEnd)]() mutable {
        promise.set_value(FindAddresses(host, port, family));
        otherEnd.reset();
    }).detach();

    char nothing;
    co_await lookUp_.async_read_some(asio::buffer(&nothing, 1), kAsValue);
    if (HasEnded()) co_return std::vector<tcp::endpoint>();
    lookUp_.close();
    FoundAddresses addresses = answer.get();
    if (addresses.error) End(Reason::LookUp, addresses.error, gai_strerror(addresses.error));
    co_return std::move(addresses.endpoints);
}

asio::awaitable<void> TlsStream::ConnectSocket(std::vector<tcp::endpoint> endpoints, milliseconds limit) {
    asio::error_code problem, ignored;
    for (const tcp::endpoint& endpoint : endpoints) {
        // Each address has its share of the time: a silent one must leave the others their turn.
        bool isLate = false;
        const Alarm alarm(network_, limit / endpoints.size(), [&] {
            isLate = true;
            socket_.close(ignored);
        });
        std::tie(problem) = co_await socket_.async_connect(endpoint, kAsValue);
        if (HasEnded()) co_return;
        if (!problem) {
            socket_.set_option(tcp::no_delay(true), ignored);
            co_return;
        }
        if (isLate) problem = asio::error::timed_out;
        socket_.close(ignored);
    }
    End(Reason::Connect, problem.value(), problem.message());
}

asio::awaitable<void> TlsStream::ShakeHands(std::string host, milliseconds limit) {
    const Alarm alarm(network_, limit,
                      [this] { End(Reason::Handshake, ETIMEDOUT, DescribeError(ETIMEDOUT)); });
    ssl_.reset(SSL_new(GetClientContext()));
    received_ = BIO_new(BIO_s_mem());
    SSL_set_bio(ssl_.get(), received_, MakeOutlet(&TlsStream::TakeEncrypted, this));
    SSL_set_app_data(ssl_.get(), &wasAskedForCertificate_);
    SSL_set1_host(ssl_.get(), host.c_str());
    asio::error_code isName;
    asio::ip::make_address(host, isName);
    if (isName) SSL_set_tlsext_host_name(ssl_.get(), host.c_str());

    while (true) {
        ERR_clear_error();
        const int result = SSL_connect(ssl_.get());
        const int problem = SSL_get_error(ssl_.get(), result);
        const unsigned long tlsError = ERR_peek_error();
        if (!co_await SendRest(limit)) co_return;  // the last word to the server when it is refused
        if (result == 1) co_return;
        if (problem != SSL_ERROR_WANT_READ) {
            const long refused = SSL_get_verify_result(ssl_.get());
            if (refused != X509_V_OK) {
                co_return End(Reason::Certificate, refused, X509_verify_cert_error_string(refused));
            }
            co_return End(Reason::Handshake, tlsError, DescribeTlsError(tlsError));
        }
        const auto [error, size] = co_await socket_.async_read_some(asio::buffer(encrypted_), kAsValue);
        if (error) {
            const Reason reason = error == asio::error::eof ? Reason::PeerClosed : Reason::Socket;
            co_return End(reason, error.value(), error.message());
        }
        BIO_write(received_, encrypted_.data(), size);
    }
}

asio::awaitable<std::string_view> TlsStream::Read(std::optional<milliseconds> limit) {
    bool isLate = false;
    asio::cancellation_signal stopReading;
    std::optional<Alarm> alarm;
    if (limit) {
        alarm.emplace(network_, *limit, [&] {
            isLate = true;
            stopReading.emit(asio::cancellation_type::terminal);
        });
    }
    while (socket_.is_open()) {
        if (const size_t size = Decrypt()) co_return std::string_view(decrypted_.data(), size);
        if (isLate || !socket_.is_open()) break;
        const auto [error, size] = co_await socket_.async_read_some(
            asio::buffer(encrypted_), asio::bind_cancellation_slot(stopReading.slot(), kAsValue));
        if (!error) {
            BIO_write(received_, encrypted_.data(), size);
        } else if (error == asio::error::eof) {
            End(Reason::PeerClosed, 0, error.message());
        } else if (!isLate) {
            End(Reason::Socket, error.value(), error.message());
        }
    }
    co_return std::string_view();
}

// Goes on until nothing is left or the buffer is full; what then remains is there for the next call.
size_t TlsStream::Decrypt() {
    ERR_clear_error();
    size_t size = 0;
    while (size < decrypted_.size()) {
        const int result = SSL_read(ssl_.get(), decrypted_.data() + size, decrypted_.size() - size);
        if (result > 0) {
            size += result;
            continue;
        }
        const int problem = SSL_get_error(ssl_.get(), result);
        if (problem == SSL_ERROR_ZERO_RETURN) {
            End(Reason::CloseNotify, 0, "close_notify");
        } else if (problem != SSL_ERROR_WANT_READ) {
            const unsigned long error = ERR_peek_error();
            End(Reason::Tls, error, DescribeTlsError(error));
        }
        break;
    }
    return size;
}

asio::awaitable<bool> TlsStream::Write(std::vector<std::string> parts, milliseconds limit) {
    if (HasEnded()) co_return false;
    std::string record;  // what has to be joined to fill one
    for (const std::string& part : parts) {
        for (std::string_view rest = part; !rest.empty();) {
            std::string_view next = rest.substr(0, kRecordSize - record.size());
            rest.remove_prefix(next.size());
            if (next.size() < kRecordSize) next = record += next;
            if (next.size() < kRecordSize) continue;
            SSL_write(ssl_.get(), next.data(), next.size());
            record.clear();
            if (unsent_.size() >= kSendSize && !co_await SendRest(limit)) co_return false;
        }
    }
    if (!record.empty()) SSL_write(ssl_.get(), record.data(), record.size());
    co_await asio::post(network_, asio::use_awaitable);  // everybody on this thread has a turn
    co_return co_await SendRest(limit);
}

int TlsStream::TakeEncrypted(BIO* outlet, const char* bytes, int size) {
    static_cast<TlsStream*>(BIO_get_data(outlet))->unsent_.append(bytes, size);
    return size;
}

void TlsStream::SendNow() {
    if (unsent_.empty()) return;
    const ssize_t sent =
        send(socket_.native_handle(), unsent_.data(), unsent_.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    if (sent >= 0) {
        unsent_.erase(0, sent);
    } else if (errno != EAGAIN && !HasEnded()) {
        // The socket stays open: what the peer sent before it went is still there to be read.
        end_ = {Reason::Socket, errno, DescribeError(errno)};
    }
}

asio::awaitable<bool> TlsStream::SendRest(milliseconds limit) {
    SendNow();
    while (!unsent_.empty() && !HasEnded()) {
        const Alarm alarm(network_, limit,
                          [this] { End(Reason::Socket, ETIMEDOUT, DescribeError(ETIMEDOUT)); });
        co_await socket_.async_wait(tcp::socket::wait_write, kAsValue);
        if (!HasEnded()) SendNow();
    }
    co_return !HasEnded();
}

void TlsStream::LimitSilence(milliseconds limit) {
    const auto set = [&](int level, int option, int value) {
        setsockopt(socket_.native_handle(), level, option, &value, sizeof value);
    };
    const int secondsBetweenQuestions = std::max<int>(1, limit / 4s);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, limit.count());
    set(IPPROTO_TCP, TCP_KEEPIDLE, secondsBetweenQuestions);
    set(IPPROTO_TCP, TCP_KEEPINTVL, secondsBetweenQuestions);
    set(SOL_SOCKET, SO_KEEPALIVE, true);
}

void TlsStream::LimitBacklog() {
    constexpr int kMostUnsent = 64 * 1024;
    setsockopt(socket_.native_handle(), IPPROTO_TCP, TCP_NOTSENT_LOWAT, &kMostUnsent, sizeof kMostUnsent);
}

asio::awaitable<void> TlsStream::SayGoodbye(milliseconds limit) {
    if (HasEnded()) co_return;
    SSL_shutdown(ssl_.get());
    if (!co_await SendRest(limit)) co_return;
    asio::error_code ignored;
    socket_.shutdown(tcp::socket::shutdown_send, ignored);
}

void TlsStream::Close() {
    if (socket_.is_open() && ssl_ && SSL_is_init_finished(ssl_.get())) {
        SSL_shutdown(ssl_.get());
        SendNow();
    }
    End(Reason::Closed, 0, "closed");
}

void TlsStream::End(Reason reason, long code, std::string text) {
    if (!HasEnded()) end_ = {reason, code, std::move(text)};
    asio::error_code ignored;
    lookUp_.close(ignored);
    socket_.close(ignored);
}
