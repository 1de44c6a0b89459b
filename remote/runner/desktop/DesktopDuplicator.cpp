#include "remote/runner/desktop/DesktopDuplicator.h"

#include <algorithm>
#include <utility>

#include "platform/DesktopPortal.h"
#include "remote/common/Log.h"
#include "remote/runner/desktop/H264Encoder.h"
#include "remote/runner/desktop/PipeWireModule.h"
#include "remote/runner/desktop/ScreenCapture.h"
#include "remote/runner/desktop/SharedDesktop.h"
#include "remote/runner/desktop/WindowCapture.h"

namespace rc {
namespace {

constexpr int kMostPixels = 256 * H264Encoder::kMostMacroblocks;

// Empty when there is no such display.
QRect FindPlace(const std::vector<DisplayInfo>& displays, const std::string& displayName) {
    if (displayName.empty()) return DesktopGeometry(displays).screen;
    const DisplayInfo* display = FindDisplay(displays, displayName);
    return display ? display->place : QRect();
}

std::unique_ptr<Capture> CaptureScreen(XConnection connection, MonitorsReply monitors,
                                       const CaptureTarget& target) {
    auto capture = std::make_unique<ScreenCapture>(std::move(connection), std::move(monitors), target);
    return capture->IsReady() ? std::move(capture) : nullptr;
}

// It ends when the monitors change, as a ScreenCapture does: of one that has gone, the desktop sends no
// pictures, and doesn't say so.
class SharedMonitorCapture final : public Capture {
public:
    SharedMonitorCapture(std::unique_ptr<Capture> pictures, const CaptureTarget& target)
        : pictures_(std::move(pictures)), displays_(target.displays) {}

    CaptureResult Acquire(int timeoutMs, CapturedFrame& frame) override {
        return ListMonitors() == displays_ ? pictures_->Acquire(timeoutMs, frame) : CaptureResult::Lost;
    }
    void RequestRefresh() override { pictures_->RequestRefresh(); }

private:
    const std::unique_ptr<Capture> pictures_;
    const std::vector<DisplayInfo> displays_;
};

// Each has a picture of its own.
std::unique_ptr<Capture> CaptureSharedMonitor(const CaptureTarget& target) {
    SharedDesktop& desktop = SharedDesktop::Instance();
    const std::vector<SharedMonitor> monitors = desktop.GetMonitors();
    const bool isOnlyOne = target.displayName.empty() && monitors.size() == 1;
    const auto monitor =
        isOnlyOne ? monitors.begin() : std::ranges::find(monitors, target.displayName, &SharedMonitor::name);
    const auto capture = PipeWireModule::Instance().Load();
    if (monitor == monitors.end() || !capture) return nullptr;
    const int connection = desktop.OpenPipeWire();
    if (connection < 0) return nullptr;
    std::unique_ptr<Capture> pictures = capture(connection, monitor->stream);
    return pictures ? std::make_unique<SharedMonitorCapture>(std::move(pictures), target) : nullptr;
}

}  // namespace

DesktopDuplicator::DesktopDuplicator() = default;
DesktopDuplicator::~DesktopDuplicator() = default;

void DesktopDuplicator::SetArmed(bool isArmed) {
    isArmed_ = isArmed;
}

std::string DesktopDuplicator::Open(const std::string& displayName) {
    Close();
    if (displayName.empty()) {
        const std::vector<DisplayInfo> displays = ListMonitors();
        const QSize size = DesktopGeometry(displays).screen.size();
        if (!displays.empty() && !H264Encoder::CanEncode(size)) {
            const DisplayInfo& primary = *FindPrimary(displays);
            Log(LogLevel::Warn, "가상 데스크톱 %dx%d 이 텍스처 한계(%d) 초과 — display %d 로 축소",
                size.width(), size.height(), kMostPixels, primary.id);
            return SelectDisplay(primary.name);
        }
        if (displays.size() > 1 && UsesPortal()) return SelectDisplay(FindPrimary(displays)->name);
    }
    return SelectDisplay(displayName);
}

std::string DesktopDuplicator::SelectDisplay(const std::string& displayName) {
    if (!isArmed_) return "캡처 미무장 — 연결 허용 전에는 화면을 열지 않습니다";
    XConnection connection = ConnectToScreen();
    MonitorsReply monitors;
    if (connection) monitors = ReceiveMonitors(connection.get(), AskForMonitors(connection.get()));

    CaptureTarget target = {
        displayName, {}, monitors ? DescribeMonitors(connection.get(), *monitors) : ListMonitors()};
    if (target.displays.empty()) return "캡처 가능한 디스플레이 없음";
    const QRect place = FindPlace(target.displays, displayName);
    if (place.isEmpty()) return "선택된 디스플레이 없음";
    if (!H264Encoder::CanEncode(place.size())) {
        return "공유 화면이 GPU 텍스처 한계(" + std::to_string(kMostPixels) + "px)를 초과";
    }
    target.place = {place.topLeft(), QSize(place.width() & ~1, place.height() & ~1)};

    Close();  // a GNOME that ends one picture while it begins another now and then sends nothing
    capture_ = monitors ? CaptureScreen(std::move(connection), std::move(monitors), target)
                        : CaptureSharedMonitor(target);
    if (!capture_) return "화면 복제 시작 실패";
    target_ = std::move(target);
    return {};
}

bool DesktopDuplicator::SelectWindow(const WindowChoice& window) {
    if (!isArmed_) return false;
    XConnection connection = ConnectToScreen();
    if (!connection) return false;
    auto capture = std::make_unique<WindowCapture>(std::move(connection), window);
    if (!capture->IsReady()) return false;
    capture_ = std::move(capture);
    return true;
}

void DesktopDuplicator::Close() {
    capture_.reset();
}

CaptureResult DesktopDuplicator::AcquireFrame(int timeoutMs, CapturedFrame& frame) {
    if (!isArmed_) return CaptureResult::Nothing;
    if (!capture_) return CaptureResult::Lost;
    const CaptureResult result = capture_->Acquire(timeoutMs, frame);
    if (result == CaptureResult::Lost) Close();
    return result;
}

void DesktopDuplicator::RequestRefresh() {
    if (capture_) capture_->RequestRefresh();
}

}  // namespace rc
