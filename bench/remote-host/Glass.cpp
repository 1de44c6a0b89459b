// How long it takes from what an X program draws to the viewer's picture of it, at 30 pictures a second:
// beside the same calls one after the other, without a session. And how old a picture gets on a slow line.
#include <libyuv/convert.h>

#include <QGuiApplication>
#include <map>
#include <mutex>

#include "bench/Figures.h"
#include "bench/remote-host/MovingText.h"
#include "bench/remote-host/SharedScreen.h"
#include "remote/runner/desktop/EncoderParameters.h"
#include "remote/runner/desktop/SharedMemory.h"
#include "tests/remote/runner/desktop/VideoDecoder.h"

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr QSize kSize(1920, 1080);
constexpr int kFrameRate = 30, kBitrateKbps = 4000;

// When each picture was drawn, and when the viewer first saw it, or a newer one.
class Times {
public:
    void NoteDrawn(int number) {
        const std::lock_guard guard(lock_);
        drawn_[number] = Clock::now();
    }
    void NoteSeen(const std::string& unit) {
        const QImage picture = decoder_.Decode(unit);
        if (picture.isNull()) return;
        const int number = MovingText::ReadNumber(picture);
        const std::lock_guard guard(lock_);
        const auto now = Clock::now();
        if (!drawn_.contains(number)) return;  // the first page
        if (last_ >= 0) oldest_ = std::max(oldest_, now - drawn_[last_]);
        for (const auto& [each, time] : drawn_) {
            if (each > last_ && each <= number)
                delays_.push_back(std::chrono::duration<double, std::milli>(now - time).count());
        }
        last_ = std::max(last_, number);
    }

    double GetMedianDelay() {
        const std::lock_guard guard(lock_);
        return Median(delays_);
    }
    // Of a picture that still was the viewer's newest.
    double GetGreatestAge() {
        const std::lock_guard guard(lock_);
        return std::chrono::duration<double>(oldest_).count();
    }

private:
    std::mutex lock_;
    std::map<int, Clock::time_point> drawn_;
    std::vector<double> delays_;
    Clock::duration oldest_{};
    int last_ = -1;
    VideoDecoder decoder_;
};

// Calls it at the pace of the pictures.
void Repeat(int seconds, const std::function<void(int number)>& draw) {
    auto next = Clock::now();
    for (int number = 1; number <= seconds * kFrameRate; ++number) {
        std::this_thread::sleep_until(next += 1'000'000us / kFrameRate);
        draw(number);
    }
}

void Share(Times& times, MovingText::How how, int seconds, int bytesPerSecond = 0) {
    MovingText text(kSize, how);
    text.Draw(0);
    SharedScreen screen([&](const std::string& unit) { times.NoteSeen(unit); }, bytesPerSecond);
    std::this_thread::sleep_for(bytesPerSecond > 0 ? 6s : 1s);  // until the first page is there
    Repeat(seconds, [&](int number) {
        times.NoteDrawn(number);
        text.Draw(number);
    });
    screen.Stop();
}

void ShareBare(Times& times, MovingText::How how, int seconds) {
    MovingText text(kSize, how);
    const XConnection connection = ConnectToX();
    xcb_connection_t* const x = connection.get();
    const int width = kSize.width(), height = kSize.height();
    const rc::SharedMemory memory(x, 4 * width * height);
    std::vector<uint8_t> planes(width * height * 3 / 2);
    uint8_t* const y = planes.data();
    uint8_t* const u = y + width * height;
    uint8_t* const v = u + width * height / 4;

    ISVCEncoder* encoder = nullptr;
    WelsCreateSVCEncoder(&encoder);
    const SEncParamExt parameters = rc::GetEncoderParameters(
        *encoder, {.width = width, .height = height, .frameRate = kFrameRate, .bitrateKbps = kBitrateKbps});
    encoder->InitializeExt(&parameters);
    const auto begun = Clock::now();
    const auto show = [&](int rows) {
        constexpr uint32_t kAllPlanes = ~0;
        rows = (rows + 1) & ~1;
        free(xcb_shm_get_image_reply(x,
                                     xcb_shm_get_image(x, GetXRoot(x), 0, 0, width, rows, kAllPlanes,
                                                       XCB_IMAGE_FORMAT_Z_PIXMAP, memory.segment, 0),
                                     nullptr));
        libyuv::ARGBToI420(memory.GetStart(), 4 * width, y, width, u, width / 2, v, width / 2, width, rows);
        const SSourcePicture picture = {.iColorFormat = videoFormatI420,
                                        .iStride = {width, width / 2, width / 2},
                                        .pData = {y, u, v},
                                        .iPicWidth = width,
                                        .iPicHeight = height,
                                        .uiTimeStamp = (Clock::now() - begun) / 1ms};
        SFrameBSInfo info = {};
        encoder->EncodeFrame(&picture, &info);
        if (info.eFrameType != videoFrameTypeSkip) times.NoteSeen(rc::JoinLayers(info));
    };
    text.Draw(0);
    show(height);
    std::this_thread::sleep_for(1s);
    Repeat(seconds, [&](int number) {
        times.NoteDrawn(number);
        show(text.Draw(number));
    });
    encoder->Uninitialize();
    WelsDestroySVCEncoder(encoder);
}

// The best of some rounds, in which both take turns: other programs use this machine, too.
void CompareDelays(const char* name, MovingText::How how) {
    constexpr int kRounds = 4, kSeconds = 4;
    double ours = 1e9, bare = 1e9;
    for (int round = 0; round < kRounds; ++round) {
        Times shared, called;
        Share(shared, how, kSeconds);
        ShareBare(called, how, kSeconds);
        ours = std::min(ours, shared.GetMedianDelay());
        bare = std::min(bare, called.GetMedianDelay());
    }
    std::printf("%s: %.1f ms later than from the bare calls\n", name, ours - bare);
    PrintFigure(name, ours, bare);
}

}  // namespace

int main(int argc, char** argv) {
    const QGuiApplication application(argc, argv);
    Authority::GetTrusted();
    CompareDelays("glass", MovingText::How::Typed);
    CompareDelays("glass-scroll", MovingText::How::Scrolled);

    constexpr int kSlowLine = 2'000'000 / 8;
    constexpr double kGoalSeconds = 3;
    Times times;
    Share(times, MovingText::How::Scrolled, 20, kSlowLine);
    std::printf("On a slow line the oldest picture is %.2f s old\n", times.GetGreatestAge());
    PrintFigure("slow-line", times.GetGreatestAge(), kGoalSeconds);
}
