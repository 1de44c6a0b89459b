#include "platform/net/HttpListener.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QProcess>
#include <QTcpSocket>
#include <atomic>
#include <future>

#include "tests/WaitUntil.h"

namespace {

QByteArray Ask(uint16_t port, const QByteArray& request, const char* host = "127.0.0.1") {
    QTcpSocket socket;
    socket.connectToHost(host, port);
    socket.write(request);
    WaitUntil([&] { return socket.state() == QTcpSocket::UnconnectedState; });
    return socket.readAll();
}

TEST(HttpListener, AnswersWhatItsHandlerKnowsAndNothingElse) {
    HttpListener listener([](HttpExchange& exchange) -> asio::awaitable<void> {
        if (exchange.GetTarget() == "/page?a=1")
            co_await exchange.Answer(200, "text/html", exchange.GetMethod());
        if (exchange.GetTarget() == "/endless" && co_await exchange.Begin("text/plain")) {
            co_await exchange.Write("one");
            co_await exchange.Write("two");
        }
    });
    ASSERT_NE(listener.GetPort(), 0);
    const QByteArray page = Ask(listener.GetPort(), "GET /page?a=1 HTTP/1.1\r\nHost: x\r\n\r\n");
    EXPECT_TRUE(page.startsWith("HTTP/1.1 200 ")) << page.toStdString();
    EXPECT_TRUE(page.endsWith("\r\n\r\nGET")) << page.toStdString();
    EXPECT_TRUE(Ask(listener.GetPort(), "GET /endless HTTP/1.1\r\n\r\n").endsWith("\r\n\r\nonetwo"));
    EXPECT_TRUE(Ask(listener.GetPort(), "GET /page HTTP/1.1\r\n\r\n").startsWith("HTTP/1.1 404 "));
    EXPECT_EQ(Ask(listener.GetPort(), "\r\n\r\n"), "");
    EXPECT_EQ(Ask(listener.GetPort(), QByteArray(100'000, 'x')), "");
}

TEST(HttpListener, ServesOnlyTheProgramsOfItsUser) {
    std::atomic<int> served = 0;
    HttpListener listener([&](HttpExchange&) -> asio::awaitable<void> {
        ++served;
        co_return;
    });
    const QByteArray request = "GET / HTTP/1.1\r\n\r\n";
    for (const char* host : {"127.0.0.1", "::ffff:127.0.0.1"}) {
        EXPECT_TRUE(Ask(listener.GetPort(), request, host).startsWith("HTTP/1.1 404 ")) << host;
    }
    EXPECT_EQ(served, 2);

    // Who has closed his end could have been anybody.
    std::promise<void> hasClosed;
    listener.GetThread().Post([&] { hasClosed.get_future().wait(); });
    {
        QTcpSocket socket;
        socket.connectToHost("127.0.0.1", listener.GetPort());
        socket.waitForConnected();
        socket.write(request);
        socket.waitForBytesWritten();
    }
    hasClosed.set_value();
    Ask(listener.GetPort(), request);
    EXPECT_EQ(served, 3);

    if (getuid() != 0) GTEST_SKIP() << "only root can play another user";
    QProcess other;
    other.start("setpriv",
                {"--reuid=65534", "--regid=65534", "--clear-groups", "bash", "-c",
                 "exec 3<>/dev/tcp/127.0.0.1/$0 && printf 'GET / HTTP/1.1\\r\\n\\r\\n' >&3 && cat <&3",
                 QString::number(listener.GetPort())});
    EXPECT_TRUE(other.waitForFinished());
    EXPECT_EQ(other.readAll(), "");
    EXPECT_EQ(served, 3);
}

TEST(HttpListener, EndsWhileAReaderStillWaits) {
    std::atomic<bool> isServing = false;
    QTcpSocket socket;
    {
        HttpListener listener([&](HttpExchange& exchange) -> asio::awaitable<void> {
            isServing = true;
            const std::string much(1'000'000, 'x');
            while (co_await exchange.Write(much)) continue;
        });
        socket.setReadBufferSize(1000);
        socket.connectToHost("127.0.0.1", listener.GetPort());
        socket.write("GET / HTTP/1.1\r\n\r\n");
        ASSERT_TRUE(WaitUntil([&] { return isServing.load(); }));
    }
    socket.setReadBufferSize(0);
    EXPECT_TRUE(WaitUntil([&] { return socket.state() == QTcpSocket::UnconnectedState; }));
}

}  // namespace
