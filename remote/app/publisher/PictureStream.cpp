#include "remote/app/publisher/PictureStream.h"

#include <QFile>
#include <QRandomGenerator>
#include <algorithm>
#include <array>
#include <asio/experimental/as_tuple.hpp>
#include <asio/steady_timer.hpp>
#include <asio/use_awaitable.hpp>

#include "remote/runner/desktop/I420.h"

namespace rc {

namespace {

constexpr char kPage[] = ":/remote/app/publisher/page.html";
constexpr char kPictures[] = "pictures";

std::string MakeSecretPath() {
    std::array<quint32, 8> bytes;
    QRandomGenerator::system()->fillRange(bytes.data(), bytes.size());
    const QByteArray name(reinterpret_cast<const char*>(bytes.data()), sizeof bytes);
    return "/" + name.toHex().toStdString() + "/";
}

QByteArray ReadPage() {
    QFile file(kPage);
    file.open(QFile::ReadOnly);
    return file.readAll();
}

}  // namespace

PictureStream::PictureStream(Callbacks callbacks)
    : callbacks_(std::move(callbacks)),
      path_(MakeSecretPath()),
      listener_([this](HttpExchange& exchange) { return Answer(exchange); }),
      capture_({.onPicture = [this](const CapturedFrame& frame, uint32_t source) { Take(frame, source); },
                .onLost = callbacks_.onLost}) {}

QUrl PictureStream::GetPageAddress() const {
    if (listener_.GetPort() == 0) return {};
    return QUrl(QString("http://127.0.0.1:%1%2").arg(listener_.GetPort()).arg(path_.c_str()));
}

// On the capture's thread.
void PictureStream::Take(const CapturedFrame& frame, uint32_t source) {
    const QSize size(frame.width, frame.height);
    const std::lock_guard guard(lock_);
    int first = frame.firstChangedRow & ~1;
    int end = (frame.firstChangedRow + frame.changedRows + 1) & ~1;
    if (std::exchange(source_, source) != source || size != size_) {
        size_ = size;
        planes_.resize(size.width() * size.height() * 3 / 2);
        firstNewRow_ = endOfNewRows_ = first = 0;
        end = size.height();
        PostToUi(anchor_.GetTarget(), [this, size] { callbacks_.onSize(size); });
    }
    ConvertToI420(frame, first, end, planes_.data());
    const bool hasNews = firstNewRow_ < endOfNewRows_;
    firstNewRow_ = hasNews ? std::min(firstNewRow_, first) : first;
    endOfNewRows_ = hasNews ? std::max(endOfNewRows_, end) : end;
    listener_.GetThread().Post([this] {
        if (wakeReader_) wakeReader_();
    });
}

asio::awaitable<void> PictureStream::Answer(HttpExchange& exchange) {
    if (exchange.GetTarget() == path_) {
        const QByteArray page = ReadPage();
        co_await exchange.Answer(200, "text/html; charset=utf-8", std::string_view(page.data(), page.size()));
    } else if (exchange.GetTarget() == path_ + kPictures && !std::exchange(hasReader_, true)) {
        co_await SendPictures(exchange);
    }
}

asio::awaitable<void> PictureStream::SendPictures(HttpExchange& exchange) {
    asio::steady_timer news(listener_.GetThread().GetExecutor(), asio::steady_timer::time_point::max());
    wakeReader_ = [&news] { news.cancel(); };
    std::string message;
    bool isThere = co_await exchange.Begin("application/octet-stream");
    while (isThere) {
        if (CopyNews(message)) {
            isThere = co_await exchange.Write(message);
        } else {
            co_await news.async_wait(asio::experimental::as_tuple(asio::use_awaitable));
        }
    }
    wakeReader_ = {};
}

// False when there are none.
bool PictureStream::CopyNews(std::string& message) {
    const std::lock_guard guard(lock_);
    if (firstNewRow_ == endOfNewRows_) return false;
    const size_t width = size_.width(), height = size_.height();
    const size_t first = firstNewRow_, rows = endOfNewRows_ - firstNewRow_;
    firstNewRow_ = endOfNewRows_ = 0;

    const std::array<uint32_t, 5> head = {source_, uint32_t(width), uint32_t(height), uint32_t(first),
                                          uint32_t(rows)};
    message.assign(reinterpret_cast<const char*>(head.data()), sizeof head);
    const auto append = [&](size_t start, size_t size) {
        message.append(reinterpret_cast<const char*>(planes_.data()) + start, size);
    };
    append(first * width, rows * width);
    for (const size_t plane : {width * height, width * height * 5 / 4})
        append(plane + first * width / 4, rows * width / 4);
    return true;
}

}  // namespace rc
