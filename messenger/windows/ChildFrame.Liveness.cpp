// What becomes of a window whose page doesn't come, or whose page's process hangs or ends.

#include "messenger/windows/ChildFrame.h"
#include "messenger/common/AppSettings.h"
#include "messenger/common/Log.h"
#include "messenger/windows/PopupWindowPool.h"

using namespace std::chrono_literals;

void CChildFrame::StartProbe(std::chrono::milliseconds timeout, std::function<void(bool isAlive)> onDone) {
    onProbed_ = std::move(onDone);
    probeTimeout_.StartOnce(timeout);
    page_->Ping([this] { CompleteProbe(true); });
}

// Nothing happens when the probe has been answered already or isn't wanted any more.
void CChildFrame::CompleteProbe(bool isAlive) {
    probeTimeout_.Stop();
    if (!onProbed_) return;
    DebugLog(QString("[DeadFrame] probe %1 key=%2").arg(isAlive ? "ALIVE" : "DEAD", identity_.second));
    std::exchange(onProbed_, {})(isAlive);
}

// A server may be slow, but a used window whose process is dead is replaced soon.
void CChildFrame::WatchLoad() {
    hasShownLife_ = false;
    loadWatch_.StartOnce(isReused_ ? std::chrono::milliseconds(AppSettings::Get().GetPopupStallMs()) : 30s);
}

void CChildFrame::EndLoadWatch() {
    loadWatch_.Stop();
    loadRetry_.Stop();
    probeTimeout_.Stop();
    onProbed_ = {};
}

void CChildFrame::CheckLoad() {
    if (hasShownLife_) {
        return pool_.OnFrameStalled(*this, "alive but no document", CPopupWindowPool::Reissue::No);
    }
    StartProbe(isReused_ ? 2s : 5s, [this](bool isAlive) {
        if (isAlive) {
            hasShownLife_ = true;
            return loadWatch_.StartOnce(60s);
        }
        const bool isFirstTime = !std::exchange(isReissued_, true);
        pool_.OnFrameStalled(
            *this, "dead",
            isReused_ && isFirstTime ? CPopupWindowPool::Reissue::Yes : CPopupWindowPool::Reissue::No);
    });
}

void CChildFrame::RecoverPage() {
    if (isSuspended_) return DestroyWindow();
    if (isRevealed_) return page_->Reload();
    const bool isAwaited = isVisible();  // else it was only asked whether it is alive
    isAwaited ? LoadPage() : CompleteProbe(false);
}
