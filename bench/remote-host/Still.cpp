// What it costs to share a screen on which nothing moves: the part of a core that this program needs, beside
// its goal.
#include <ctime>

#include "bench/Figures.h"
#include "bench/remote-host/SharedScreen.h"

namespace {

constexpr int kSeconds = 10;
constexpr double kGoalPercent = 1;

double GetProcessorSeconds() {
    timespec time = {};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return time.tv_sec + time.tv_nsec / 1e9;
}

}  // namespace

int main() {
    Authority::GetTrusted();
    std::atomic<int> pictures = 0;
    SharedScreen screen([&](const std::string&) { ++pictures; });
    std::this_thread::sleep_for(std::chrono::seconds(2));  // until the window manager has drawn all

    const double before = GetProcessorSeconds();
    const int picturesBefore = pictures;
    std::this_thread::sleep_for(std::chrono::seconds(kSeconds));
    const double percent = 100 * (GetProcessorSeconds() - before) / kSeconds;
    std::printf("%d pictures of a still screen, %.2f %% of a core\n", pictures - picturesBefore, percent);
    if (picturesBefore == 0) return 1;
    PrintFigure("still", percent, kGoalPercent);
}
