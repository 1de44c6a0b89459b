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
    int first = frame.firstChangedRow & ~1;
    int end = (frame.firstChangedRow + frame.changedRows + 1) & ~1;
    const std::lock_guard guard(lock_);
    if (news_.source != source || news_.size != size) {
        news_.source = source;
        news_.size = size;
        first = 0;
        end = size.height();
        PostToUi(anchor_.GetTarget(), [this, size] { callbacks_.onSize(size); });
    } else if (news_.endRow != 0) {
        first = std::min(first, news_.firstRow);
        end = std::max(end, news_.endRow);
    }
    news_.firstRow = first;
    news_.endRow = end;
    news_.planes.resize(size.width() * size.height() * 3 / 2);
    ConvertToI420(frame, first, end, news_.planes.data());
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
    asio::steady_timer pause(listener_.GetThread().GetExecutor(), asio::steady_timer::time_point::max());
    wakeReader_ = [&pause] { pause.cancel(); };
    News news;
    bool isThere = co_await exchange.Begin("application/octet-stream");
    while (isThere) {
        if (TakeNews(news)) {
            isThere = co_await Send(exchange, news);
        } else {
            co_await pause.async_wait(asio::experimental::as_tuple(asio::use_awaitable));
        }
    }
    wakeReader_ = {};
}

// False when there are none. Their former room is for the next.
bool PictureStream::TakeNews(News& news) {
    const std::lock_guard guard(lock_);
    if (news_.endRow == 0) return false;
    std::swap(news, news_);
    news_.source = news.source;
    news_.size = news.size;
    news_.endRow = 0;
    return true;
}

asio::awaitable<bool> PictureStream::Send(HttpExchange& exchange, const News& news) {
    const uint32_t width = news.size.width(), height = news.size.height();
    const uint32_t first = news.firstRow, rows = news.endRow - news.firstRow;
    const std::array<uint32_t, 5> head = {news.source, width, height, first, rows};
    const auto* const bytes = reinterpret_cast<const char*>(news.planes.data());
    const std::string_view parts[] = {
        {reinterpret_cast<const char*>(head.data()), sizeof head},
        {bytes + first * width, rows * width},
        {bytes + width * height + first * width / 4, rows * width / 4},
        {bytes + width * height * 5 / 4 + first * width / 4, rows * width / 4},
    };
    for (const std::string_view part : parts) {
        if (!co_await exchange.Write(part)) co_return false;
    }
    co_return true;
}

}  // namespace rc
