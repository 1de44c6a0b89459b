// The hands of somebody who controls this desktop from afar: applies each line, a message with events, and
// answers with "1", or "0" when nothing of it has reached the desktop.

#include <QCoreApplication>
#include <iostream>
#include <string>

#include "remote/runner/desktop/InputInjector.h"

int main(int count, char** arguments) {
    const QCoreApplication application(count, arguments);
    rc::InputInjector injector(rc::Reach::Everything, [] { return false; });
    std::cout << "ready" << std::endl;
    for (std::string line; std::getline(std::cin, line);) {
        rcjson::Value message;
        rcjson::Parse(line, message);
        std::cout << injector.ApplyMessage(message) << std::endl;
    }
}
