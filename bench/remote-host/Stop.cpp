// How long it takes at most from the click that ends a session to the word that it is over, in milliseconds,
// beside its goal.
#include <QGuiApplication>
#include <random>

#include "bench/Figures.h"
#include "bench/remote-host/MovingText.h"
#include "bench/remote-host/SharedScreen.h"

int main(int argc, char** argv) {
    const QGuiApplication application(argc, argv);
    Authority::GetTrusted();
    MovingText text({1920, 1080}, MovingText::How::Scrolled);
    std::jthread program([&](std::stop_token stop) {
        for (int number = 0; !stop.stop_requested(); ++number) {
            text.Draw(number);
            std::this_thread::sleep_for(std::chrono::milliseconds(33));
        }
    });

    constexpr int kSessions = 50;
    constexpr double kGoalMs = 300;
    std::mt19937 random(1);
    std::uniform_int_distribution<int> moments(0, 1500);
    double longest = 0;
    for (int i = 0; i < kSessions; ++i) {
        SharedScreen screen([](const std::string&) {});
        std::this_thread::sleep_for(std::chrono::milliseconds(moments(random)));
        longest = std::max(longest, MillisecondsOf([&] { screen.Stop(); }));
    }
    std::printf("%.0f ms at most until a session has ended\n", longest);
    PrintFigure("stop", longest, kGoalMs);
}
