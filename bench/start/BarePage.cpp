// The least that a program can be which shows a page and answers its call: what the messenger's start is
// measured against. Arguments: the page's address, the folder where its profile is kept, and the width.
#include <QApplication>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QWebChannel>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineView>

namespace {

constexpr char kConnect[] = R"(
    const waiting = [];
    window.WindowsBridge = { postMessage: (text) => waiting.push(text) };
    new QWebChannel(qt.webChannelTransport, ({ objects }) => {
        window.WindowsBridge.postMessage = (text) => objects.program.Receive(text);
        waiting.forEach(window.WindowsBridge.postMessage);
    });
)";

QString ChannelScript() {
    QFile file(":/qtwebchannel/qwebchannel.js");
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

class Program : public QObject {
    Q_OBJECT

public:
    explicit Program(QWebEnginePage& page) : page_(page) {}

    Q_SLOT void Receive(const QString& text) {
        const QString id = QJsonDocument::fromJson(text.toUtf8()).object()["_callbackId"].toString();
        page_.runJavaScript("window['_" + id + R"(Resolve']({"platform":"windows","deviceType":"pc"}))");
    }

private:
    QWebEnginePage& page_;
};

}  // namespace

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    const QStringList arguments = application.arguments();

    QWebEngineProfile profile("bare");
    profile.setPersistentStoragePath(arguments.value(2) + "/storage");
    profile.setCachePath(arguments.value(2) + "/cache");

    QWebEnginePage page(&profile);
    Program program(page);
    QWebChannel channel;
    channel.registerObject("program", &program);
    page.setWebChannel(&channel);

    QWebEngineScript connect;
    connect.setSourceCode(ChannelScript() + kConnect);
    connect.setInjectionPoint(QWebEngineScript::DocumentCreation);
    connect.setWorldId(QWebEngineScript::MainWorld);
    page.scripts().insert(connect);

    QWebEngineView view;
    view.setPage(&page);
    view.resize(arguments.value(3).toInt(), 760);
    page.load(QUrl(arguments.value(1)));
    view.show();
    return application.exec();
}

#include "BarePage.moc"
