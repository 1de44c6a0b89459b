// One attempt to reach the Kel server and the connection that comes of it: from the look-up to the end,
// frames cut out of the stream, frames sent. Its work is done by coroutines on the network thread, which keep
// it alive until then.
#pragma once

#include <QString>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "messenger/net/IKelTransport.h"
#include "platform/net/NetworkThread.h"
#include "platform/net/TlsStream.h"

struct KelStateNews {
    KelTransportState state = KelTransportState::Disconnected;

    // What went wrong; empty when nothing did. The detail is for the log.
    QString error{};
    int errorCode = 0;
    QString detail{};

    // Why a connection has ended.
    QString disconnectReason = "원인 미기록";
};

// What went wrong without an end to the connection.
struct KelErrorNews {
    QString error;
};

// One or more whole frames, or what has happened to the line.
using KelNews = std::variant<std::string, KelErrorNews, KelStateNews>;

struct KelLineFraming;

class KelLine : public std::enable_shared_from_this<KelLine> {
public:
    // `tell` is called on the network thread. The second is the unit of every limit.
    KelLine(NetworkThread& network, std::chrono::milliseconds second, std::function<void(KelNews)> tell);

    // Any thread:
    void Start(const KelConnectParams& params);
    bool Send(std::string frame);  // false when too much waits already
    void Close();                  // at once; what still waits isn't sent

private:
    // Coroutines take a pointer to the connection along, which keeps it alive.
    using Self = std::shared_ptr<KelLine>;
    asio::awaitable<void> Run(Self, KelConnectParams params);
    asio::awaitable<void> SendQueue(Self);

    asio::awaitable<KelStateNews> Open(KelConnectParams params);
    asio::awaitable<bool> HearWelcome();
    asio::awaitable<void> Receive();
    bool DeliverFrames();
    KelStateNews DescribeEnd() const;

    NetworkThread& network_;
    const std::chrono::milliseconds second_;
    const std::function<void(KelNews)> tell_;
    TlsStream stream_;

    const KelLineFraming* framing_ = nullptr;
    std::string received_;               // and not delivered yet: the beginning of a frame, or greetings
    bool mayGreet_ = false;              // greetings may come until the first frame
    std::optional<size_t> wrongLength_;  // of a frame that can't be one

    std::atomic<size_t> waitingFrames_ = 0;
    std::atomic<size_t> waitingBytes_ = 0;
    std::vector<std::string> queue_;
    bool isSending_ = false;
    QString sendError_;
};
