#include "remote/app/publisher/PictureStream.h"

#include <gtest/gtest.h>

#include <QTcpSocket>

#include "tests/WaitUntil.h"
#include "tests/remote/runner/desktop/VirtualScreen.h"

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

}  // namespace
}  // namespace rc
