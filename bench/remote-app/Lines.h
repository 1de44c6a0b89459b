// Programs that talk to `run` in lines of JSON.
#pragma once

#include <QSocketNotifier>
#include <QString>
#include <cstdio>
#include <functional>
#include <iostream>
#include <string>

inline void WriteLine(const std::string& line) {
    std::printf("%s\n", line.c_str());
    std::fflush(stdout);
}

// Each one that comes in. `run` waits for an answer before it writes the next.
class LineReader {
public:
    explicit LineReader(std::function<void(const std::string&)> onLine) {
        QObject::connect(&notifier_, &QSocketNotifier::activated, [onLine = std::move(onLine)] {
            std::string line;
            if (!std::getline(std::cin, line)) std::exit(0);
            onLine(line);
        });
    }

private:
    QSocketNotifier notifier_{0, QSocketNotifier::Read};
};
