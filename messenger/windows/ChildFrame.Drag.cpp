// Rooms leave the main window and come back to it by the mouse. A window that is moved over the main one can
// be dropped there; the main page shows where, and decides what becomes of it. One that has just been dragged
// out can't, and the desktop doesn't move it: the main window still has the mouse.

#include <QLayout>
#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/windows/ChildFrame.h"
#include "messenger/windows/PopupWindowPool.h"
#include "messenger/windows/WindowBounds.h"
#include "platform/WindowStack.h"

namespace {

constexpr char kRoomPage[] = "chat.html";

}  // namespace

bool CChildFrame::CanDropIn() const {
    const bool isRoom = identity_.first == PopupWindowType::Chat &&
                        GetPageName().compare(kRoomPage, Qt::CaseInsensitive) == 0;
    return isRoom || IsPostit();
}

void CChildFrame::OnMoving(const PointerWatch::Step&) {
    if (!CanDropIn()) return;
    const bool isOverMain = IsOverMainWindow();
    if (std::exchange(isOverMain_, isOverMain) == isOverMain) return;
    DebugLog(QString("[DropIn] over-main %1 key=%2").arg(isOverMain).arg(identity_.second));
    if (!IsPostit()) TellMainPage(isOverMain ? "_showDropZone" : "_hideDropZone", {});
}

// With its middle, and where the user can see the main window.
bool CChildFrame::IsOverMainWindow() {
    const FramelessWindow* main = pool_.GetMainWindow();
    if (!main || !main->isVisible() || main->isMinimized()) return false;
    const std::vector<WId> below = FindWindowsBelow(*windowHandle());
    const auto found = std::ranges::find(below, main->winId());
    if (found == below.end()) return false;
    const WId blocker = found == below.begin() ? 0 : below.front();
    if (std::exchange(lastBlocker_, blocker) != blocker && blocker) {
        DebugLog(QString("[DropIn] 메인 가려짐 → 드롭존 안 띄움 blocker=0x%1").arg(blocker, 0, 16));
    }
    return !blocker;
}

void CChildFrame::OnExitSizeMove() {
    const bool isDropped = std::exchange(isOverMain_, false);
    if (IsPostit()) return isDropped ? PostitDropIn() : SavePostitPlacement();
    SaveBounds();
    if (!isDropped) return;
    const FramelessWindow& main = *pool_.GetMainWindow();
    const QPoint place = main.MapToPage(GetPointer().position) * main.devicePixelRatio();
    const QString& channelCode = identity_.second;
    DebugLog(QString("[DropIn] 드롭 시도 ch=%1 cursor(main client)=(%2,%3)")
                 .arg(channelCode)
                 .arg(place.x())
                 .arg(place.y()));
    TellMainPage("_tryDropInChat",
                 JsStringLiteral(channelCode) + QString(",%1,%2").arg(place.x()).arg(place.y()));
    TellMainPage("_hideDropZone", {});
}

void CChildFrame::TellMainPage(const QString& function, const QString& arguments) const {
    if (IJsBridge* bridge = pool_.GetBridge())
        bridge->ExecuteScriptInMain("if(window." + function + ")window." + function + "(" + arguments + ")");
}

void CChildFrame::BeginManualDrag(QPoint grabOffset) {
    // A note's window may be smaller than what was grabbed in the main window.
    const QSize size = GetBounds().size();
    grabbedAt_ = QPoint(std::clamp(grabOffset.x(), 0, size.width() - 1),
                        std::clamp(grabOffset.y(), 0, size.height() - 1));
    FollowPointer();
    manualDrag_.Start(*windowHandle());
    DebugLog("[DragOut] 수동 드래그 begin key=" + identity_.second);
}

void CChildFrame::FollowPointer() {
    const QPoint grabbedAt = *grabbedAt_ + layout()->contentsRect().topLeft();
    // Qt will show the window where it has put it itself.
    if (!isRevealed_) move(GetPointer().position - grabbedAt);
    MoveToPointer(*windowHandle(), grabbedAt);
}

void CChildFrame::EndManualDrag(const QString& reason) {
    if (!grabbedAt_) return;
    grabbedAt_.reset();
    manualDrag_.Stop();
    IsPostit() ? SavePostitPlacement() : SaveBounds();
    DebugLog("[DragOut] 수동 드래그 end(" + reason + ") key=" + identity_.second);
}
