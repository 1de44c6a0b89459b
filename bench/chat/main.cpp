#include <QGuiApplication>
#include <algorithm>
#include <utility>

#include "bench/Account.h"
#include "bench/Figures.h"
#include "bench/chat/ChatBench.h"

namespace {

double longestEvent = 0;

class TimedApplication : public QGuiApplication {
public:
    using QGuiApplication::QGuiApplication;

    bool notify(QObject* receiver, QEvent* event) override {
        if (receiver->thread() != thread()) return QGuiApplication::notify(receiver, event);
        bool isHandled = false;
        const double time = MillisecondsOf([&] { isHandled = QGuiApplication::notify(receiver, event); });
        longestEvent = std::max(longestEvent, time);
        return isHandled;
    }
};

}  // namespace

double TakeLongestEvent() {
    return std::exchange(longestEvent, 0);
}

int main(int argc, char** argv) {
    const TimedApplication application(argc, argv);
    const BenchFolder folder;
    MeasureFirstSync();
    MeasureOpenRoom();
    MeasureRoomQuestions();
    MeasureRetention();
}
