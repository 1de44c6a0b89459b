#include "messenger/windows/ChildFrame.h"

#include <QApplication>
#include <QCloseEvent>
#include <QWindow>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/store/DBMgr.h"
#include "messenger/windows/PopupWindowPool.h"
#include "messenger/windows/WindowBounds.h"
#include "platform/Foreground.h"
#include "platform/TaskBar.h"

namespace {

constexpr char kUntitled[] = "Morvane-Talk";
constexpr QSize kSmallest(360, 320);
constexpr int kCaptionHeight = 40;  // until the page says another one

// A further window of the same type lies beside the one before; after five of them it begins anew.
constexpr int kCascadeStep = 28;
constexpr int kCascadeLength = 5;

WindowId MakeWindowId() {
    static WindowId last = kMainWindow;
    return ++last;
}

}  // namespace

CChildFrame::CChildFrame(CPopupWindowPool& pool, const PopupRequest& request)
    : pool_(pool), page_(pool.CreatePage()), caption_(*this, *page_, kCaptionHeight) {
    setAttribute(Qt::WA_ShowWithoutActivating);  // Reveal() activates it where the user has asked for it
    SetUpPage();
    TakeRequest(request);
    SetPage(CreatePages(), IsPostit() ? QMargins() : kWindowRim);
    if (IsPostit()) SetUpPostit();
    PlaceWindow();
    ShowUnseen();
}

void CChildFrame::TakeRequest(const PopupRequest& request) {
    id_ = MakeWindowId();
    identity_ = {request.type, request.key};
    request_ = request;
    setWindowTitle(request.title.isEmpty() ? kUntitled : request.title);
    caption_.SetHeight(kCaptionHeight);
    PreparePage();
}

// The page knows how much room it needs.
QSize CChildFrame::ParseMinSize() const {
    const Json::Value data = ParseJsonText(request_.initData);
    const int width = JsonGetInt(data, "minWidth");
    const int height = JsonGetInt(data, "minHeight");
    return {width > 0 ? width : kSmallest.width(), height > 0 ? height : kSmallest.height()};
}

void CChildFrame::PlaceWindow() {
    if (IsPostit()) return PlacePostit(*request_.placement);
    const std::optional<QRect> last = request_.placement ? request_.placement : LoadBounds();
    QRect place = last ? *last : PlaceInTheMiddle(request_.size, *QGuiApplication::primaryScreen());
    const QSize minimum = ParseMinSize();
    if (!request_.placement) {
        const QPoint middle = place.center();
        place.setSize(ClampSizeToMonitor(place.size().expandedTo(minimum), FindMonitor(place)));
        place.moveCenter(middle);
    }
    const auto others = static_cast<int>(pool_.ListWindowsOfType(identity_.first).size());
    const int step = others % kCascadeLength * kCascadeStep;
    place.translate(step, step);
    // Where the user has put the window it stays, even if it lies half outside.
    SetBounds(place == last ? place : MoveRectIntoWorkArea(place), minimum);
    placedAt_ = GetBounds();
}

void CChildFrame::ShowUnseen() {
    page_->SetDrawnHandler([this] {
        if (isPageReady_) OnPageDrawn();
    });
    // The load gives the page its view. For a window that is shown already, Qt would then make another one,
    // and everybody would see that.
    LoadPage();
    WatchLoad();
    // A page draws only in a window that is shown. To the page this one is, and nobody sees it yet.
    setAttribute(Qt::WA_DontShowOnScreen);
    show();
}

QString CChildFrame::GetBoundsKey() const {
    const qsizetype dot = GetPageName().lastIndexOf('.');
    const QString stem = dot > 0 ? GetPageName().left(dot) : GetPageName();
    return "childWindow." + (stem.isEmpty() ? "default" : stem) + ".bounds";
}

// Notes have places of their own, and outside pages have none.
bool CChildFrame::RemembersBounds() const {
    return !IsPostit() && identity_.first != PopupWindowType::Url;
}

std::optional<QRect> CChildFrame::LoadBounds() const {
    if (!RemembersBounds()) return std::nullopt;
    return FindLastPlace(DBMgr::GetInstance().GetConfig(GetBoundsKey()));
}

// Only what the user has chosen: a further window would else begin a step further each time.
void CChildFrame::SaveBounds() {
    if (!RemembersBounds() || !isRevealed_ || !isVisible() || isMinimized()) return;
    if (GetBounds() == placedAt_) return;
    placedAt_.reset();
    DBMgr::GetInstance().SetUserConfig(GetBoundsKey(), FormatBounds(GetBounds()));
}

void CChildFrame::Reveal() {
    if (isRevealed_ || isDestroyed_ || isSuspended_) return;
    isRevealed_ = true;
    // Only the window itself, since its widgets are shown already. Hidden and shown again, they would be
    // black until the page draws its next picture.
    setAttribute(Qt::WA_DontShowOnScreen, false);
    if (IsPostit()) HideFromTaskBar(*windowHandle());
    windowHandle()->show();
    if (request_.keyboard == PopupRequest::Keyboard::Take) ShowAndActivateWindow();
}

void CChildFrame::ShowAndActivateWindow() {
    if (!isRevealed_) return;  // it comes to the front by itself
    ShowHidePostit(true);
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    SetForegroundWindow(*windowHandle());
    (contentPage_ ? contentPage_ : page_)->GetWidget()->setFocus();
}

void CChildFrame::StartAttentionFlash() {
    if (!IsPostit()) QApplication::alert(this);
}

void CChildFrame::closeEvent(QCloseEvent* event) {
    CloseWindow();
    event->setAccepted(isDestroyed_);  // else Qt would destroy the desktop's part of it
}

void CChildFrame::DestroyWindow() {
    if (std::exchange(isDestroyed_, true)) return;
    DebugLog("[WVLife:popup] OnDestroy begin key=" + identity_.second);
    if (!isSuspended_) LeaveScreen(CaptureStore::OwnerGone::Destroyed);
    pool_.OnFrameDestroyed(*this);
    page_.reset();
    contentPage_.reset();
    deleteLater();
    if (!isSuspended_) NotifyClosed();
}

void CChildFrame::LeaveScreen(CaptureStore::OwnerGone reason) {
    EndManualDrag("closed");
    SaveBounds();
    WindowCapsRegistry::Instance().Forget(id_);
    CaptureStore::Instance().OnOwnerGone(id_, reason);
    revealFallback_.Stop();
    EndLoadWatch();
    page_->SetDrawnHandler({});
    isRevealed_ = isPageReady_ = false;
    hide();
    if (std::exchange(isOverMain_, false)) TellMainPage("_hideDropZone", {});
}

// The main page may show again what has been in this window.
void CChildFrame::NotifyClosed() const {
    const auto& [type, key] = identity_;
    IJsBridge* bridge = pool_.GetBridge();
    if (!bridge || pool_.FindWindow(type, key)) return;
    const auto dispatch = [&](const QString& event, const QString& detail) {
        bridge->ExecuteScriptInMain("window.dispatchEvent(new CustomEvent('" + event + "',{detail:{" +
                                    detail + "}}))");
    };
    if (type == PopupWindowType::Chat) {
        bridge->ExecuteScriptEverywhere("if(window._onPopupClosed)window._onPopupClosed(" +
                                        JsStringLiteral(key) + ")");
    } else if (type == PopupWindowType::Postit && key.toLongLong() > 0) {
        dispatch("kelPostitPopupClosed", "id:" + QString::number(key.toLongLong()));
    } else if (const QString nav = ParsePanelWindowKey(key);
               type == PopupWindowType::Panel && !nav.isEmpty()) {
        dispatch("kelPanelWindowClosed", "nav:" + JsStringLiteral(nav));
    }
}
