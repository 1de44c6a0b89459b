// Notes on the desktop. Such a window has no rim, and only as much of it is to be seen as its page draws: the
// note and its shadow. The page alone sizes it. Its place is kept until the user closes the note, so that the
// next sign-in brings it back.

#include <QGuiApplication>
#include <QPointer>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/page/Preferences.h"
#include "messenger/windows/ChildFrame.h"
#include "messenger/windows/PopupWindowPool.h"
#include "messenger/windows/PostitPlacement.h"
#include "messenger/windows/PostitSnapshots.h"
#include "messenger/windows/WindowBounds.h"
#include "platform/Compositor.h"
#include "platform/TaskBar.h"
#include "platform/WorkArea.h"

namespace {

constexpr QSizeF kSmallestPostit(170, 179);  // in page pixels

constexpr std::chrono::milliseconds kDrawingTime(50);
constexpr std::chrono::milliseconds kResizingPause(300);
constexpr std::chrono::milliseconds kMonitorPause(500);  // the desktop moves its panels, and some windows

}  // namespace

// Before the window is made.
void CChildFrame::SetUpPostit() {
    setAttribute(Qt::WA_TranslucentBackground);
    page_->SetBackgroundColor(Qt::transparent);

    const auto onDisplayChange = [this] { postitRecovery_.StartOnce(kMonitorPause); };
    const auto watch = [=, this](const QScreen* screen) {
        connect(screen, &QScreen::geometryChanged, this, onDisplayChange);
    };
    connect(qGuiApp, &QGuiApplication::screenAdded, this, watch);
    connect(qGuiApp, &QGuiApplication::screenRemoved, this, onDisplayChange);
    std::ranges::for_each(QGuiApplication::screens(), watch);
}

void CChildFrame::PlacePostit(const QRect& place) {
    isPostitHidden_ = false;
    SetFixedBounds(place);
    CutToNote();
    SavePostitPlacement();
}

// The desktop can't draw a window of any size.
void CChildFrame::ResizePostit(QSizeF pageSize) {
    const QSizeF largest = FindMonitor(GetBounds()).size();
    const QSizeF size = pageSize.expandedTo(kSmallestPostit) * GetZoomFactor();
    SetFixedBounds({GetBounds().topLeft(), size.boundedTo(largest).toSize()});
    CutToNote();
    postitSave_.StartOnce(kResizingPause);
}

// Without a compositor what is transparent would be black, and so is a page that hasn't drawn yet.
void CChildFrame::CutToNote() {
    const QRect note = rect() - GetNoteShadow();
    if (placeholderColor_.isValid() || !IsCompositorRunning()) {
        if (note.isValid()) setMask(note);
    } else {
        clearMask();
    }
}

void CChildFrame::SetPostitPlaceholder(const QColor& color) {
    placeholderColor_ = color;
    page_->SetBackgroundColor(color);
    CutToNote();
}

// The page has drawn the note. Its surroundings are still in the colour, until it draws again.
void CChildFrame::EndPostitPlaceholder() {
    if (!placeholderColor_.isValid()) return;
    page_->SetBackgroundColor(Qt::transparent);
    placeholderEnd_.StartOnce(kDrawingTime);
    DebugLog("[Postit] 플레이스홀더 종료 key=" + identity_.second);
}

void CChildFrame::SavePostitPlacement() {
    if (!IsPostit() || isSuspended_ || isDestroyed_) return;
    const QRect place = GetBounds();
    if (const QScreen* screen = QGuiApplication::screenAt(place.center()))
        postitWorkArea_ = GetWorkArea(*screen);
    SavePostitSnapshot({identity_.second.toLongLong(), place});
}

// The user has closed the note: it doesn't come back.
void CChildFrame::ForgetPostitPlacement() {
    if (!IsPostit()) return;
    postitSave_.Stop();
    RemovePostitSnapshot(identity_.second.toLongLong());
}

void CChildFrame::ShowHidePostit(bool show) {
    if (!IsPostit() || !isRevealed_ || isSuspended_) return;
    if (!show) {
        if (grabbedAt_) return;  // the user is just taking it somewhere
        isPostitHidden_ = true;
        return hide();
    }
    setWindowState(windowState() & ~Qt::WindowMinimized);  // no task bar could do it
    if (std::exchange(isPostitHidden_, false)) {
        HideFromTaskBar(*windowHandle());
        QWidget::show();
        RecoverOffscreen();
    }
    raise();
}

void CChildFrame::RecoverOffscreen() {
    const QRect place = GetBounds();
    if (isPostitHidden_ || isSuspended_ || QGuiApplication::screenAt(place.center())) return;
    const QRect recovered = CarryOverPostit(place, postitWorkArea_);
    DebugLog(QString("[Postit] 모니터 구성 변경 — 화면 밖 창 회수 (%1,%2) → (%3,%4) key=%5")
                 .arg(place.x())
                 .arg(place.y())
                 .arg(recovered.x())
                 .arg(recovered.y())
                 .arg(identity_.second));
    PlacePostit(recovered);
}

// Dropped on the main window: its page shows the note again. The one here saves what was written and closes.
void CChildFrame::PostitDropIn() {
    const int64_t id = identity_.second.toLongLong();
    const FramelessWindow* main = pool_.GetMainWindow();
    IJsBridge* bridge = pool_.GetBridge();
    if (id <= 0 || !main || !bridge) {
        return DebugLog("[Postit] 드롭인 불가(메인 없음) key=" + identity_.second + " — 창은 그 자리에 둔다");
    }
    const QPoint place = main->MapToPage((GetBounds() - GetNoteShadow()).topLeft()) / GetZoomFactor();
    ForgetPostitPlacement();
    bridge->ExecuteScriptInMain(
        QString("window.dispatchEvent(new CustomEvent('kelPostitDropIn',{detail:{id:%1,x:%2,y:%3}}))")
            .arg(id)
            .arg(place.x())
            .arg(place.y()));
    page_->RunScript("window._qzRequestClose ? (window._qzRequestClose(), 'flush') : 'none'",
                     [frame = QPointer(this)](const QString& result) {
                         if (frame && result != "\"flush\"") frame->close();
                     });
}
