// A file as a page in the bare web engine: `run` talks to its functions. The file comes first, then a switch
// for the engine.
#include <QApplication>
#include <QFile>

#include "bench/remote-app/Lines.h"
#include "platform/net/HttpListener.h"
#include "platform/web/WebEngine.h"

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    QFile file(argv[1]);
    file.open(QFile::ReadOnly);
    const QByteArray html = file.readAll();
    const HttpListener listener([&](HttpExchange& exchange) -> asio::awaitable<void> {
        return exchange.Answer(200, "text/html; charset=utf-8", std::string_view(html.data(), html.size()));
    });

    WebEngine engine({.switches = argv[2]});
    const std::unique_ptr<PageHost> page = engine.CreatePage();
    page->SetMediaRequestHandler([](const auto&, const PageHost::Answer& answer) { answer(true); });
    page->SetMessageHandler([](const QString& line) { WriteLine(line.toStdString()); });
    page->Load(QUrl("http://127.0.0.1:" + QString::number(listener.GetPort())));
    page->ShowNetworkAddresses();
    const LineReader reader([&](const std::string& line) { page->PostJson(QString::fromStdString(line)); });
    return application.exec();
}
