#include "remote/app/publisher/PictureStream.h"

#include <gtest/gtest.h>

#include <QPainter>
#include <QTcpSocket>
#include <array>
#include <cstring>
#include <random>

#include "remote/runner/desktop/I420.h"
#include "tests/WaitUntil.h"
#include "tests/remote/runner/desktop/VirtualScreen.h"

using namespace std::chrono_literals;

namespace rc {
namespace {

class PictureStreamTest : public testing::Test {
protected:
    // What comes within so many bytes.
    QByteArray Ask(QTcpSocket& socket, const QString& path, qsizetype size = 12) {
        socket.connectToHost("127.0.0.1", stream_.GetPageAddress().port());
        socket.write("GET " + path.toUtf8() + " HTTP/1.1\r\n\r\n");
        WaitUntil([&] { return socket.bytesAvailable() >= size; });
        return socket.read(size);
    }

    VirtualScreen screen_{{400, 300}};
    bool isLost_ = false;
    PictureStream stream_{{.onSize = [](QSize) {}, .onLost = [this] { isLost_ = true; }}};
};

TEST_F(PictureStreamTest, HasOneReaderAndNoneWhoDoesntKnowItsAddress) {
    uint32_t source = 0;
    stream_.Select({.displayName = "screen"}, 30, [&](uint32_t answer) { source = answer; });
    ASSERT_TRUE(WaitUntil([&] { return source == 1; }));

    const QString path = stream_.GetPageAddress().path();
    EXPECT_EQ(path.size(), 2 + 64);
    QTcpSocket reader, second, stranger, guesser;
    constexpr qsizetype kPicture = 400 * 300 * 3 / 2;
    EXPECT_EQ(Ask(reader, path + "pictures", kPicture).left(12), "HTTP/1.1 200");
    EXPECT_EQ(Ask(second, path + "pictures"), "HTTP/1.1 404");
    EXPECT_EQ(Ask(stranger, "/pictures"), "HTTP/1.1 404");
    EXPECT_EQ(Ask(guesser, "/" + QString(64, '0') + "/pictures"), "HTTP/1.1 404");
}

// As the page does it.
class Reader {
public:
    void Take(const QByteArray& bytes) {
        bytes_ += bytes;
        while (bytes_.size() >= kHead) {
            std::array<uint32_t, 7> head;
            std::memcpy(head.data(), bytes_.constData(), kHead);
            const auto [source, width, height, first, rows, firstColours, colours] = head;
            const uint32_t size = width * height;
            if (bytes_.size() < qsizetype(kHead + rows * width + colours * width)) return;
            planes.resize(size * 3 / 2);
            const char* from = bytes_.constData() + kHead;
            for (const auto& [start, length] :
                 {std::pair(first * width, rows * width),
                  std::pair(size + firstColours * width / 2, colours * width / 2),
                  std::pair(size * 5 / 4 + firstColours * width / 2, colours * width / 2)}) {
                std::memcpy(planes.data() + start, from, length);
                from += length;
            }
            bytes_.remove(0, from - bytes_.constData());
        }
    }

    std::vector<uint8_t> planes;

private:
    static constexpr qsizetype kHead = 28;
    QByteArray bytes_;
};

TEST_F(PictureStreamTest, SendsAllThatChangesHoweverSlowlyItIsRead) {
    screen_.MovePointer({399, 299});
    QImage picture(400, 300, QImage::Format_RGB32);
    const auto fill = [&](const QRect& place, QColor colour) {
        QPainter(&picture).fillRect(place, colour);
        screen_.Fill(place, colour);
    };
    fill(picture.rect(), Qt::white);
    stream_.Select({.displayName = "screen"}, 60, [](uint32_t) {});
    QTcpSocket socket;
    Ask(socket, stream_.GetPageAddress().path() + "pictures");
    ASSERT_TRUE(WaitUntil([&] { return socket.bytesAvailable() > 400 * 300; }));
    const QByteArray start = socket.readAll();
    Reader reader;
    reader.Take(start.mid(start.indexOf("\r\n\r\n") + 4));

    socket.setReadBufferSize(1);  // soon there is no room for more, and pictures become one
    std::mt19937 random(1);
    const QColor colours[] = {Qt::black, Qt::white, Qt::gray, Qt::red, Qt::green};
    for (int i = 0; i < 150; ++i) {
        fill(QRect(random() % 300, random() % 100, 1 + random() % 60, 1 + random() % 150),
             colours[random() % 5]);
        Wait(17ms);
    }
    socket.setReadBufferSize(0);
    std::vector<uint8_t> planes(400 * 300 * 3 / 2);
    ConvertToI420({.pixels = picture.constBits(), .bytesPerRow = 1600, .width = 400, .height = 300}, 0, 300,
                  planes.data());
    EXPECT_TRUE(WaitUntil([&] {
        reader.Take(socket.readAll());
        // The pointer is at the end of each plane.
        const auto isSame = [&](size_t begin, size_t end) {
            return std::equal(planes.begin() + begin, planes.begin() + end, reader.planes.begin() + begin);
        };
        return reader.planes.size() == planes.size() && isSame(0, 400 * 260) &&
               isSame(400 * 300, 400 * 300 + 200 * 130) && isSame(400 * 375, 400 * 375 + 200 * 130);
    }));
}

}  // namespace
}  // namespace rc
