// What it costs to share a screen on which nothing moves: the part of a core that this program needs, beside
// its goal.
#include <ctime>

#include "bench/Figures.h"
#include "remote/runner/desktop/DesktopDuplicator.h"
#include "remote/runner/desktop/H264Encoder.h"

namespace {

constexpr int kSeconds = 10, kIntervalMs = 33;
constexpr double kGoalPercent = 1;

double GetProcessorSeconds() {
    timespec time = {};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return time.tv_sec + time.tv_nsec / 1e9;
}

// How many pictures there were.
int Share(rc::DesktopDuplicator& duplicator, rc::H264Encoder& encoder, int seconds) {
    int pictures = 0;
    for (int pass = 0; pass < 1000 * seconds / kIntervalMs; ++pass) {
        rc::CapturedFrame frame;
        std::string error;
        if (duplicator.AcquireFrame(kIntervalMs, frame) != rc::CaptureResult::Frame) continue;
        encoder.EncodeTexture(frame, error);
        ++pictures;
    }
    return pictures;
}

}  // namespace

int main() {
    rc::DesktopDuplicator duplicator;
    duplicator.SetArmed(true);
    rc::H264Encoder encoder;
    std::string error;
    const bool isOpen = duplicator.Open("", error);
    const QSize size = duplicator.GetTarget().place.size();
    if (!isOpen || !encoder.Initialize({size.width(), size.height()}, error)) {
        std::fprintf(stderr, "%s\n", error.c_str());
        return 1;
    }
    Share(duplicator, encoder, 1);  // until the window manager has drawn all

    const double before = GetProcessorSeconds();
    const int pictures = Share(duplicator, encoder, kSeconds);
    const double percent = 100 * (GetProcessorSeconds() - before) / kSeconds;
    std::printf("%d pictures of a still screen, %.2f %% of a core\n", pictures, percent);
    PrintFigure("still", percent, kGoalPercent);
}
