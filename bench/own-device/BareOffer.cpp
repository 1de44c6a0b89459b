// The least that a running program can do to offer live video: it loads the web engine and this one page.
// Prints how many milliseconds that took.
#include <QApplication>
#include <QElapsedTimer>
#include <QFile>
#include <cstdio>

#include "platform/net/HttpListener.h"
#include "remote/runner/viewer/WebModule.h"

int main(int argc, char** argv) {
    const QApplication application(argc, argv);
    QFile file(argv[1]);
    file.open(QFile::ReadOnly);
    const QByteArray html = file.readAll();
    const HttpListener listener([&](HttpExchange& exchange) -> asio::awaitable<void> {
        return exchange.Answer(200, "text/html; charset=utf-8", std::string_view(html.data(), html.size()));
    });

    QElapsedTimer time;
    time.start();
    rc::WebModule web;
    const std::unique_ptr<PageHost> page = web.CreatePage();
    page->SetMessageHandler([&](const QString&) {
        std::printf("%lld\n", time.elapsed());
        QCoreApplication::quit();
    });
    page->Load(QUrl("http://127.0.0.1:" + QString::number(listener.GetPort())));
    page->ShowNetworkAddresses();
    return QApplication::exec();
}
