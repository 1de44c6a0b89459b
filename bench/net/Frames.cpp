// What pushes cost, from the socket to the session's listener on the UI thread, and how much room they take
// while that thread is busy.
#include <malloc.h>

#include <QEventLoop>
#include <algorithm>
#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/ssl/context.hpp>
#include <asio/ssl/stream.hpp>
#include <chrono>
#include <future>
#include <thread>

#include "bench/Figures.h"
#include "bench/net/FrameSender.h"
#include "bench/net/NetBench.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/NetworkManager.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int kFrames = 100'000;
constexpr int kRounds = 20;
constexpr int kWaitingFrames = 10'000;

double FramesPerSecond(Clock::time_point start) {
    return kFrames / std::chrono::duration<double>(Clock::now() - start).count();
}

// Signs in, as far as this server lets it, and counts what is pushed.
class OurSession : IKelSessionListener {
public:
    explicit OurSession(const FrameSender& sender) {
        session_.SetListener(this);
        session_.HiAsync("localhost", sender.GetPort(), "u1", "token", {});
    }

    void WaitForPushes(int count) {
        awaited_ = count;
        loop_.exec();
    }
    Clock::time_point GetFirstPush() const { return firstPush_; }

private:
    void OnPush(int, const Json::Value& body) override {
        if (!body.isObject()) qFatal("A push got lost on the way");
        if (pushes_++ == 0) firstPush_ = Clock::now();
        if (pushes_ == awaited_) loop_.quit();
    }
    void OnConnectionState(KelConnection connection) override {
        if (connection != KelConnection::Up) qFatal("The connection got lost");
    }
    void OnTransportStatus(KelTransportState) override {}
    void OnTransportError(int) override {}

    int pushes_ = 0;
    int awaited_ = 0;
    Clock::time_point firstPush_;
    QEventLoop loop_;
    NetworkThread network_;
    NetworkManager line_{network_};
    KelClient session_{line_};
};

double MeasureOurs() {
    FrameSender sender([](FrameSender& connected) { connected.Send(kFrames); });
    OurSession session(sender);
    session.WaitForPushes(kFrames);
    return FramesPerSecond(session.GetFirstPush());
}

double MeasureBare() {
    FrameSender sender([](FrameSender& connected) { connected.Send(kFrames); });
    asio::io_context context;
    asio::ssl::context tls(asio::ssl::context::tls_client);
    asio::ssl::stream<asio::ip::tcp::socket> stream(context, tls);
    stream.next_layer().connect({asio::ip::address_v4::loopback(), sender.GetPort()});
    stream.handshake(asio::ssl::stream_base::client);

    std::vector<char> bytes(64 * 1024);
    size_t size = stream.read_some(asio::buffer(bytes)) - strlen("WhoAU?\n");
    const auto start = Clock::now();
    int frames = 0;
    while (frames < kFrames) {
        size += stream.read_some(asio::buffer(bytes) + size);
        std::string_view rest(bytes.data(), size);
        while (ParseWireFrame(rest)) ++frames;
        size = rest.size();
        std::ranges::copy(rest, bytes.begin());
    }
    return FramesPerSecond(start);
}

size_t GetUsedMemory() {
    const struct mallinfo2 memory = mallinfo2();
    return memory.uordblks + memory.hblkhd;
}

}  // namespace

// The best of many short rounds: whatever else the machine does can only slow one down.
void MeasureFrames() {
    double ours = 0, bare = 0;
    for (int round = 0; round < kRounds; ++round) {
        ours = std::max(ours, MeasureOurs());
        bare = std::max(bare, MeasureBare());
    }
    std::printf(
        "Frames of %zu bytes a second, best of %d rounds: %.0f parsed and delivered on the UI thread, "
        "%.0f cut by a bare ssl::stream\n",
        FrameSender::kFrameSize, kRounds, ours, bare);
    PrintFigure("frames", ours, bare);
}

void MeasureWaitingFrames() {
    std::promise<void> isBusy, isSent;
    FrameSender sender([&](FrameSender& connected) {
        connected.Send(kWaitingFrames);
        isBusy.get_future().wait();
        connected.Send(kWaitingFrames);
        isSent.set_value();
    });
    OurSession session(sender);
    session.WaitForPushes(kWaitingFrames);  // now every buffer has its size

    const size_t before = GetUsedMemory();
    isBusy.set_value();
    isSent.get_future().wait();
    std::this_thread::sleep_for(500ms);  // until the network thread has read it all
    const double taken = GetUsedMemory() - before;
    session.WaitForPushes(2 * kWaitingFrames);

    const double own = kWaitingFrames * FrameSender::kFrameSize;
    std::printf("%d frames that wait for the UI thread take %.2f MB, their own bytes are %.2f MB\n",
                kWaitingFrames, taken / 1e6, own / 1e6);
    PrintFigure("waiting-frames", taken, own);
}
