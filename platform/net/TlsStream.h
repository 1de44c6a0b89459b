// One TLS connection to a server: name look-up, connect, handshake, bytes in, bytes out, and why it ended.
// The server must show a certificate for its name that a trusted root vouches for.
//
// Everything here belongs to the network thread the stream was made for. Connect comes first; then one Read
// and one Write may wait at the same time. A stream outlives its running operations: coroutines that use one
// share it.
#pragma once

#include <openssl/ssl.h>

#include <asio/awaitable.hpp>
#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/local/stream_protocol.hpp>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct TlsEnd {
    enum class Reason {
        None,         // it hasn't ended
        Closed,       // by Close()
        LookUp,       // the name has no address; code: getaddrinfo's
        Connect,      // code: errno
        Certificate,  // refused; code: OpenSSL's X509_V_ERR_...
        Handshake,    // code: OpenSSL's error, or errno
        PeerClosed,   // the peer closed the connection without a word
        CloseNotify,  // the peer ended TLS in good order
        Socket,       // code: errno
        Tls,          // what came can't be decrypted; code: OpenSSL's error
    };

    Reason reason = Reason::None;
    long code = 0;  // ETIMEDOUT whenever one of our own limits ran out
    std::string text;
};

class TlsStream {
public:
    struct ConnectLimits {
        std::chrono::milliseconds lookUp{10000};
        std::chrono::milliseconds connect{10000};
        std::chrono::milliseconds handshake{10000};
    };

    enum class Addresses { IPv4, All };

    explicit TlsStream(asio::io_context::executor_type network, Addresses addresses = Addresses::IPv4);
    ~TlsStream();
    TlsStream(const TlsStream&) = delete;
    TlsStream& operator=(const TlsStream&) = delete;

    // False: GetEnd() says why.
    asio::awaitable<bool> Connect(std::string host, uint16_t port, ConnectLimits limits);

    // The server would like to see a certificate of ours; it was shown none. Known after Connect.
    bool WasAskedForCertificate() const { return wasAskedForCertificate_; }

    // From now on the connection breaks when the peer's machine gives no sign of life for that long. Without
    // this the system waits for a quarter of an hour, and for ever when there is nothing to send.
    void LimitSilence(std::chrono::milliseconds limit);

    // From now on the system takes little more than it can send. Without this it takes some megabytes, and a
    // Write is over long before they are sent: a stalled line breaks later, but nothing can be taken back.
    void LimitBacklog();

    // All that one read of the socket brought, decrypted; the bytes stay until the next Read. Empty when the
    // connection has ended, or when nothing came within the limit: then GetEnd() gives no reason, and the
    // stream goes on.
    asio::awaitable<std::string_view> Read(std::optional<std::chrono::milliseconds> limit = {});

    // Sends the parts one after the other, in as few records as they fit in. False when the connection broke,
    // or when the peer took nothing for as long as the limit. After a broken Write, Read still hands over
    // what the peer had sent before.
    asio::awaitable<bool> Write(std::vector<std::string> parts, std::chrono::milliseconds limit);

    // The last thing to write: tells the peer that nothing more comes. Nothing gets lost when Read then goes
    // on until the connection has ended, and Close comes only after that.
    asio::awaitable<void> SayGoodbye(std::chrono::milliseconds limit);

    // Ends the connection and whatever operation is under way, at once. What the peer hasn't taken yet may be
    // lost.
    void Close();

    // The first cause of the end.
    const TlsEnd& GetEnd() const { return end_; }

private:
    // Each of these leaves the stream ended when it fails.
    asio::awaitable<std::vector<asio::ip::tcp::endpoint>> LookUp(std::string host, uint16_t port,
                                                                 std::chrono::milliseconds limit);
    asio::awaitable<void> ConnectSocket(std::vector<asio::ip::tcp::endpoint> endpoints,
                                        std::chrono::milliseconds limit);
    asio::awaitable<void> ShakeHands(std::string host, std::chrono::milliseconds limit);

    asio::awaitable<bool> SendRest(std::chrono::milliseconds limit);
    void SendNow();
    static int TakeEncrypted(BIO* outlet, const char* bytes, int size);
    size_t Decrypt();

    bool HasEnded() const { return end_.reason != TlsEnd::Reason::None; }
    void End(TlsEnd::Reason reason, long code, std::string text);

    asio::io_context::executor_type network_;
    const Addresses addresses_;
    asio::local::stream_protocol::socket lookUp_;  // the other end is with the thread that looks up
    asio::ip::tcp::socket socket_;

    // OpenSSL works on memory: it takes from there what the socket brought, and leaves here what the socket
    // shall send.
    std::string unsent_;
    std::unique_ptr<SSL, decltype(&SSL_free)> ssl_{nullptr, &SSL_free};
    BIO* received_ = nullptr;
    std::vector<char> encrypted_;
    std::vector<char> decrypted_;

    bool wasAskedForCertificate_ = false;
    TlsEnd end_;
};
