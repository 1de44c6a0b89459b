// A window with the tray icon of remote control. The test speaks for the screens: it writes lines like
// update {"status":"…"}, and reads the answers.

#include <QApplication>
#include <QSocketNotifier>
#include <QWidget>
#include <iostream>

#include "remote/runner/TrayController.h"

int main(int argc, char** argv) {
    const QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    QWidget window;
    window.setWindowTitle("Tray");
    rc::MethodChannel channel;
    rc::TrayController tray(channel.GetRunnerEnd(), window);
    tray.OpenWindow();

    QSocketNotifier input(0, QSocketNotifier::Read);
    QObject::connect(&input, &QSocketNotifier::activated, &input, [&] {
        std::string method, line;
        std::cin >> method;
        std::getline(std::cin, line);
        rcjson::Value arguments;
        rcjson::Parse(line, arguments);
        if (method == "windowHidden") window.hide();
        channel.GetAppEnd().Invoke(method, arguments, [](const rc::MethodAnswer& answer) {
            std::cout << (answer.IsValue() ? "done" : answer.code) << std::endl;
        });
    });
    return QApplication::exec();
}
