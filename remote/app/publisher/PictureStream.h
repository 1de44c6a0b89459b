// The changing picture of a display or a window, for one reader on this machine: the page that lies at its
// address, which has 32 random bytes in it. UI thread.
//
// The reader gets one answer without an end. For each picture: the number of its source, its width and
// height, the first changed row and the number of changed rows, the same for rows of colours, each with 32
// bits, and those rows as I420. Only the newest picture waits, with all rows that the reader hasn't seen.
#pragma once

#include <QByteArray>
#include <QSize>
#include <QUrl>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "platform/net/HttpListener.h"
#include "remote/app/publisher/PictureCapture.h"

namespace rc {

class PictureStream {
public:
    struct Callbacks {
        std::function<void(QSize size)> onSize;  // of a source's first picture, and when it has changed
        std::function<void()> onLost;            // the display has gone, and nothing comes any more
    };
    explicit PictureStream(Callbacks callbacks);

    // Where the page lies that reads it. Empty when this machine doesn't allow that.
    QUrl GetPageAddress() const;

    // See PictureCapture.
    void Select(const PictureTarget& target, int maxFps, std::function<void(uint32_t source)> onAnswer) {
        capture_.Select(target, maxFps, std::move(onAnswer));
    }
    void Stop() { capture_.Stop(); }

private:
    struct Rows {
        int first = 0;
        int end = 0;  // 0 when there are none

        void Add(Rows others);
    };
    // What the reader hasn't seen: he keeps the rest himself.
    struct News {
        uint32_t source = 0;
        QSize size{};
        Rows rows{};
        Rows colours{};                 // half as many as the picture has rows
        std::vector<uint8_t> planes{};  // of the whole picture, though only these rows hold anything
    };

    void Take(const CapturedFrame& frame, uint32_t source);
    Rows KeepColours(Rows rows);

    // ---- On the listener's thread
    asio::awaitable<void> Answer(HttpExchange& exchange);
    asio::awaitable<void> SendPictures(HttpExchange& exchange);
    bool TakeNews(News& news);
    asio::awaitable<bool> Send(HttpExchange& exchange, const News& news);

    const Callbacks callbacks_;
    const std::string path_;  // "/", the random bytes, "/"
    bool hasReader_ = false;
    std::function<void()> wakeReader_;
    UiAnchor anchor_;

    std::mutex lock_;
    News news_;
    std::vector<uint8_t> colours_;  // of the newest picture, both planes

    HttpListener listener_;
    PictureCapture capture_;
};

}  // namespace rc
