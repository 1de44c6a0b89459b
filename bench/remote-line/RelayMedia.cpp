// How many pictures a second a media channel brings to the relay, beside plain SSL_write() of the same bytes.
#include <openssl/ssl.h>

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/ssl/context.hpp>
#include <atomic>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include "bench/Figures.h"
#include "platform/Clock.h"
#include "platform/net/WireFrame.h"
#include "remote/runner/line/TlsRelayChannel.h"
#include "tests/local_server/Authority.h"

using Clock = std::chrono::steady_clock;
using asio::ip::tcp;
using namespace std::chrono_literals;

namespace {

constexpr size_t kPictureSize = 50'000;
constexpr int kPictures = 20'000;
constexpr size_t kOnTheWay = 4'000'000;  // little enough that the channel drops none

void Expect(bool holds, const char* what) {
    if (holds) return;
    std::fprintf(stderr, "%s\n", what);
    std::abort();
}

// A relay that accepts one channel and throws away what it sends.
class Relay {
public:
    Relay() {
        const ServerCertificate certificate = Authority::GetTrusted().Issue("localhost");
        tls_.use_certificate(asio::buffer(certificate.certificate), asio::ssl::context::pem);
        tls_.use_private_key(asio::buffer(certificate.key), asio::ssl::context::pem);
        thread_ = std::thread([this] { Serve(); });
    }
    ~Relay() { thread_.join(); }

    tcp::endpoint GetAddress() const { return acceptor_.local_endpoint(); }

    // Until so many bytes have arrived.
    void WaitFor(size_t size) {
        while (taken_ < size) std::this_thread::sleep_for(100us);
    }

private:
    void Serve() {
        tcp::socket socket = acceptor_.accept();
        SSL* ssl = SSL_new(tls_.native_handle());
        SSL_set_fd(ssl, socket.native_handle());
        Expect(SSL_accept(ssl) == 1, "The relay has no connection");
        std::vector<char> bytes(64 * 1024);
        SSL_read(ssl, bytes.data(), bytes.size());
        const std::string welcome = MakeWireFrame(rc::RC_HELLO, 1, R"({"errorCode":0})").value();
        SSL_write(ssl, welcome.data(), welcome.size());
        for (int size; (size = SSL_read(ssl, bytes.data(), bytes.size())) > 0;) taken_ += size;
        SSL_free(ssl);
    }

    asio::io_context context_;
    asio::ssl::context tls_{asio::ssl::context::tls_server};
    tcp::acceptor acceptor_{context_, {asio::ip::address_v4::loopback(), 0}};
    std::atomic<size_t> taken_ = 0;
    std::thread thread_;
};

// Pictures a second.
template <typename Send>
double MeasureRate(Relay& relay, Send send) {
    const auto start = Clock::now();
    size_t sent = 0;
    for (int number = 0; number < kPictures; ++number) {
        send(std::string(kPictureSize, 'x'));  // as it comes from an encoder
        sent += kPictureSize;
        if (sent > kOnTheWay) relay.WaitFor(sent - kOnTheWay);
    }
    relay.WaitFor(sent);
    return kPictures / std::chrono::duration<double>(Clock::now() - start).count();
}

double MeasureOurs() {
    Relay relay;
    rc::TlsRelayChannel channel;
    std::atomic<bool> isConnected = false;
    channel.SetCallbacks({.onStatus = [&](bool connected, bool, const std::string& message) {
        Expect(connected, message.c_str());
        isConnected = true;
        isConnected.notify_one();
    }});
    channel.Start({.host = "localhost",
                   .port = relay.GetAddress().port(),
                   .channel = "media",
                   .tokenDeadlineMs = TickMs() + 60'000,
                   .mediaChannel = true});
    isConnected.wait(false);
    return MeasureRate(relay, [&](std::string picture) {
        Expect(channel.SendMedia(1, std::move(picture), false), "The channel lost its connection");
    });
}

double MeasureBare() {
    Relay relay;
    asio::io_context context;
    asio::ssl::context tls(asio::ssl::context::tls_client);
    tcp::socket socket(context);
    socket.connect(relay.GetAddress());
    SSL* ssl = SSL_new(tls.native_handle());
    SSL_set_fd(ssl, socket.native_handle());
    Expect(SSL_connect(ssl) == 1, "No bare connection");
    SSL_write(ssl, "hello", 5);
    const double rate = MeasureRate(
        relay, [&](const std::string& picture) { SSL_write(ssl, picture.data(), picture.size()); });
    SSL_free(ssl);
    return rate;
}

}  // namespace

int main() {
    Authority::GetTrusted();
    const auto [ours, bare] = GetBestRates(&MeasureOurs, &MeasureBare);
    std::printf("Pictures of %zu bytes a second: %.0f through a media channel, %.0f by bare SSL_write()\n",
                kPictureSize, ours, bare);
    PrintFigure("relay-media", ours, bare);
}
