#include "remote/app/publisher/PictureStream.h"

#include <QFile>
#include <QRandomGenerator>
#include <algorithm>
#include <array>
#include <asio/experimental/as_tuple.hpp>
#include <asio/steady_timer.hpp>
#include <asio/use_awaitable.hpp>
#include <cstring>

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

void PictureStream::Rows::Add(Rows others) {
    if (others.end == 0) return;
    first = end == 0 ? others.first : std::min(first, others.first);
    end = std::max(end, others.end);
}

// On the capture's thread.
void PictureStream::Take(const CapturedFrame& frame, uint32_t source) {
    const QSize size(frame.width, frame.height);
    const std::lock_guard guard(lock_);
    if (news_.source != source || news_.size != size) {
        news_.source = source;
        news_.size = size;
        news_.rows = {0, size.height()};
        news_.colours = {0, size.height() / 2};
        colours_.resize(size.width() * size.height() / 2);
        PostToUi(anchor_.GetTarget(), [this, size] { callbacks_.onSize(size); });
    } else {
        news_.rows.Add({frame.firstChangedRow & ~1, (frame.firstChangedRow + frame.changedRows + 1) & ~1});
    }
    news_.planes.resize(size.width() * size.height() * 3 / 2);
    ConvertToI420(frame, news_.rows.first, news_.rows.end, news_.planes.data());
    news_.colours.Add(KeepColours({news_.rows.first / 2, news_.rows.end / 2}));
    listener_.GetThread().Post([this] {
        if (wakeReader_) wakeReader_();
    });
}

// Returns which of these rows have changed. Most text is grey: scrolled, it leaves a third of the picture as
// it was.
PictureStream::Rows PictureStream::KeepColours(Rows rows) {
    const size_t width = news_.size.width() / 2, plane = colours_.size() / 2;
    const uint8_t* const colours = news_.planes.data() + 2 * colours_.size();
    const auto isSame = [&](int row) {
        const size_t u = row * width, v = plane + u;
        return std::memcmp(&colours_[u], colours + u, width) == 0 &&
               std::memcmp(&colours_[v], colours + v, width) == 0;
    };
    while (rows.first < rows.end && isSame(rows.first)) ++rows.first;
    while (rows.first < rows.end && isSame(rows.end - 1)) --rows.end;
    if (rows.first == rows.end) return {};
    for (const size_t start : {rows.first * width, plane + rows.first * width})
        std::memcpy(&colours_[start], colours + start, (rows.end - rows.first) * width);
    return rows;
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
    if (news_.rows.end == 0) return false;
    std::swap(news, news_);
    news_.source = news.source;
    news_.size = news.size;
    news_.rows = news_.colours = {};
    return true;
}

asio::awaitable<bool> PictureStream::Send(HttpExchange& exchange, const News& news) {
    const uint32_t width = news.size.width(), height = news.size.height();
    const uint32_t first = news.rows.first, rows = news.rows.end - first;
    const uint32_t firstColours = news.colours.first, colours = news.colours.end - firstColours;
    const std::array<uint32_t, 7> head = {news.source, width, height, first, rows, firstColours, colours};
    const auto* const bytes = reinterpret_cast<const char*>(news.planes.data());
    const char* const u = bytes + width * height + firstColours * width / 2;
    const std::string_view parts[] = {
        {reinterpret_cast<const char*>(head.data()), sizeof head},
        {bytes + first * width, rows * width},
        {u, colours * width / 2},
        {u + width * height / 4, colours * width / 2},
    };
    for (const std::string_view part : parts) {
        if (!co_await exchange.Write(part)) co_return false;
    }
    co_return true;
}

}  // namespace rc
