#include "remote/app/publisher/PictureCapture.h"

#include <algorithm>
#include <utility>

using namespace std::chrono_literals;

namespace rc {

namespace {

constexpr int kUsualFps = 30, kMostFps = 60;

// Nobody who wants something else waits longer for the screen to change.
constexpr std::chrono::milliseconds kLongestWait = 50ms;

// While monitors are set up anew, the one that is shown may be missing for a moment.
constexpr auto kPatience = 1s;
constexpr auto kRetryPause = 100ms;

}  // namespace

PictureCapture::PictureCapture(Callbacks callbacks)
    : callbacks_(std::move(callbacks)), thread_([this] { Run(); }) {}

PictureCapture::~PictureCapture() {
    Post([this] { isEnding_ = true; });
    thread_.join();
}

void PictureCapture::Select(const PictureTarget& target, int maxFps, std::function<void(uint32_t)> onAnswer) {
    Post([this, target, maxFps, onAnswer = std::move(onAnswer), receiver = anchor_.GetTarget()] {
        const bool isOpen = Open(target);
        if (isOpen) {
            target_ = target;
            source_ = ++lastSource_;
            isCapturing_ = true;
            pause_ = 1000ms / (maxFps > 0 ? std::min(maxFps, kMostFps) : kUsualFps);
            nextPicture_ = lastPicture_ = Clock::now();
        }
        PostToUi(receiver, [onAnswer, source = isOpen ? source_ : 0] { onAnswer(source); });
    });
}

void PictureCapture::Stop() {
    Post([this] {
        duplicator_.SetArmed(false);
        duplicator_.Close();
        isCapturing_ = false;
    });
}

void PictureCapture::Post(std::function<void()> call) {
    const std::lock_guard guard(lock_);
    calls_.push_back(std::move(call));
    news_.notify_one();
}

void PictureCapture::Run() {
    while (!isEnding_) {
        const std::function<void()> call = WaitForCall();
        call ? call() : Capture();
    }
}

// None when it is time for a picture.
std::function<void()> PictureCapture::WaitForCall() {
    std::unique_lock lock(lock_);
    const auto hasCall = [this] { return !calls_.empty(); };
    if (!isCapturing_) {
        news_.wait(lock, hasCall);
    } else if (!news_.wait_until(lock, nextPicture_, hasCall)) {
        return {};
    }
    std::function<void()> call = std::move(calls_.front());
    calls_.pop_front();
    return call;
}

bool PictureCapture::Open(const PictureTarget& target) {
    duplicator_.SetArmed(true);
    if (target.displayName.empty()) return duplicator_.SelectWindow(target.window);
    return duplicator_.SelectDisplay(target.displayName).empty();
}

void PictureCapture::Capture() {
    CapturedFrame frame;
    const auto wait = std::min(pause_, kLongestWait);  // of the pointer alone, nobody tells
    const CaptureResult result = duplicator_.AcquireFrame(static_cast<int>(wait.count()), frame);
    if (result == CaptureResult::Lost || result == CaptureResult::Failed) return Recover();
    lastPicture_ = Clock::now();
    if (result != CaptureResult::Frame) return;
    // After a pause, two may follow each other at once: the first may show something half drawn.
    nextPicture_ = std::max(nextPicture_ + pause_, lastPicture_);
    callbacks_.onPicture(frame, source_);
}

void PictureCapture::Recover() {
    nextPicture_ = Clock::now() + kRetryPause;
    if (Open(target_)) return;
    const bool isWindow = target_.displayName.empty();
    if (isWindow || Clock::now() < lastPicture_ + kPatience) return;
    isCapturing_ = false;
    PostToUi(anchor_.GetTarget(), callbacks_.onLost);
}

}  // namespace rc
