// The least that a program can be which opens further windows with web pages: what the messenger's are
// measured against. Arguments: the first page's address and the folder where its profile is kept. Then each
// line of its input opens a window with the page at that address, in the middle of the screen; an empty line
// closes them.
#include <QApplication>
#include <QScreen>
#include <QSocketNotifier>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineView>
#include <iostream>
#include <memory>
#include <string>
#include <vector>

namespace {

constexpr QSize kSize(800, 600);

std::unique_ptr<QWebEngineView> Open(QWebEngineProfile& profile, const QString& address) {
    auto view = std::make_unique<QWebEngineView>();
    view->setPage(new QWebEnginePage(&profile, view.get()));
    QRect place({}, kSize);
    place.moveCenter(view->screen()->geometry().center());
    view->setGeometry(place);
    view->load(QUrl(address));
    view->show();
    return view;
}

}  // namespace

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    const QStringList arguments = application.arguments();

    QWebEngineProfile profile("bare");
    profile.setPersistentStoragePath(arguments.value(2) + "/storage");
    profile.setCachePath(arguments.value(2) + "/cache");

    const auto first = Open(profile, arguments.value(1));
    std::vector<std::unique_ptr<QWebEngineView>> further;
    QSocketNotifier input(0, QSocketNotifier::Read);
    QObject::connect(&input, &QSocketNotifier::activated, &input, [&] {
        std::string line;
        if (!std::getline(std::cin, line)) return QApplication::quit();
        if (line.empty()) return further.clear();
        further.push_back(Open(profile, QString::fromStdString(line)));
    });
    return application.exec();
}
