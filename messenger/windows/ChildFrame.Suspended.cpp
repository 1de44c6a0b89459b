// The suspended life of a closed window, and how it is lent to the next request.

#include "messenger/windows/ChildFrame.h"
#include "messenger/common/AppSettings.h"
#include "messenger/common/Log.h"
#include "messenger/windows/PopupWindowPool.h"
#include "messenger/windows/WindowBounds.h"

namespace {

// A page that hangs keeps a core busy.
constexpr std::chrono::minutes kQuarantineTime(1);

}  // namespace

// An outside page always ends with its window.
void CChildFrame::CloseWindow() {
    const bool isKept = pool_.IsSuspendOnCloseEnabled() && identity_.first != PopupWindowType::Url;
    isKept ? SuspendHide() : DestroyWindow();
}

void CChildFrame::SuspendHide() {
    if (isDestroyed_ || isSuspended_) return;
    DebugLog("[WVLife:popup] SUSPEND-HIDE key=" + identity_.second);
    isSuspended_ = true;  // before its drag ends: a closed note keeps no place
    LeaveScreen(CaptureStore::OwnerGone::Hidden);
    pool_.OnFrameSuspended(*this);
    quarantine_.StartOnce(kQuarantineTime);
    page_->Unload([this] {
        quarantine_.Stop();
        page_->Suspend();
        isReusable_ = true;
    });
    NotifyClosed();
}

void CChildFrame::Repurpose(const PopupRequest& request) {
    DebugLog("[WVLife:popup] REPURPOSE " + identity_.second + " -> " + request.key);
    TakeRequest(request);
    page_->Resume();
    // It stays where it was, unless its screen has been unplugged.
    setWindowState(windowState() & ~Qt::WindowMinimized);
    isReusable_ = isSuspended_ = isReissued_ = false;
    request.placement || !IsRectOnAnyMonitor(GetBounds()) ? PlaceWindow() : SetMinimum(ParseMinSize());
    isReused_ = true;
    ShowWhenAlive();
}

// Its process may have died or hang since.
void CChildFrame::ShowWhenAlive() {
    const std::chrono::milliseconds timeout(AppSettings::Get().GetPopupProbeMs());
    if (request_.probe == PopupRequest::Probe::Skip || timeout.count() == 0) return ShowUnseen();
    StartProbe(timeout, [this](bool isAlive) {
        isAlive ? ShowUnseen() : pool_.OnFrameStalled(*this, "no answer", CPopupWindowPool::Reissue::Yes);
    });
}
