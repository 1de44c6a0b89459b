#include "messenger/windows/NotificationFrame.h"

#include <QGuiApplication>
#include <QScreen>
#include <QVBoxLayout>
#include <QWindow>
#include <algorithm>
#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/page/Preferences.h"
#include "messenger/windows/ExternalBrowser.h"
#include "platform/Compositor.h"
#include "platform/TaskBar.h"
#include "platform/WorkArea.h"

namespace {

constexpr char kPage[] = "notification.html";
constexpr QSize kSize(400, 850);
constexpr int kLowest = 200;
constexpr int kStep = 4;  // such a height is a whole number of pixels at 125 % and 150 %, too
constexpr double kFarthest = 1e6;
constexpr QMargins kMargins(16, 16, 16, 16);             // to the edges of the screen
constexpr std::chrono::milliseconds kMonitorPause(500);  // the desktop moves its panels, and some windows
constexpr std::chrono::seconds kRetryPause(5);

// In the corner that the user has chosen.
QRect ComputeRect() {
    const QRect area = GetWorkArea(*QGuiApplication::primaryScreen()) - kMargins;
    const QString position = GetNotificationPosition();
    const int height = std::clamp(area.height() / kStep * kStep, kLowest, kSize.height());
    QRect window(area.topLeft(), QSize(kSize.width(), height));
    if (position.endsWith("right")) window.moveRight(area.right());
    if (position.startsWith("bottom")) window.moveBottom(area.bottom());
    return window;
}

QString Describe(const Json::Value& card) {
    const auto textOf = [&](const char* member) {
        return Utf8StringToCString(JsonScalarToString(JsonGetMember(card, member)));
    };
    return "type=" + textOf("type") + " id=" + textOf("id");
}

// The page counts in the screen's own pixels.
std::vector<QRect> ReadRects(const Json::Value& rects, double pixelRatio) {
    std::vector<QRect> cards;
    if (!rects.isArray()) return cards;
    for (const Json::Value& rect : rects) {
        const auto at = [&](const char* side) {
            return std::clamp(JsonGetDouble(rect, side), -kFarthest, kFarthest) / pixelRatio;
        };
        const QRectF card(QPointF(at("left"), at("top")), QPointF(at("right"), at("bottom")));
        if (card.isValid()) cards.push_back(card.toAlignedRect());
    }
    return cards;
}

}  // namespace

// Of the kinds of windows, desktops hide some while another program is active. This isn't one of them.
CNotificationFrame::CNotificationFrame(PageHostFactory createPage)
    : QWidget(nullptr,
              Qt::Window | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::WindowDoesNotAcceptFocus),
      createPage_(std::move(createPage)) {
    setWindowTitle("MorvaneTalk Notification");
    setAttribute(Qt::WA_TranslucentBackground);
    setAttribute(Qt::WA_ShowWithoutActivating);
    setAttribute(Qt::WA_DontShowOnScreen);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});

    const auto onDisplayChange = [this] { placing_.StartOnce(kMonitorPause); };
    connect(qGuiApp, &QGuiApplication::primaryScreenChanged, this, onDisplayChange);
    for (const QScreen* screen : QGuiApplication::screens())
        connect(screen, &QScreen::availableGeometryChanged, this, onDisplayChange);
}

void CNotificationFrame::Initialize() {
    if (std::exchange(isInitialized_, true)) return;
    if (page_) page_->Resume();
}

void CNotificationFrame::SuspendForLogout() {
    if (!std::exchange(isInitialized_, false)) return;
    pending_.clear();
    if (page_) LoadPage();
}

void CNotificationFrame::Shutdown() {
    isInitialized_ = false;
    pending_.clear();
    DestroyPage();
}

void CNotificationFrame::ShowItem(const Json::Value& card) {
    if (!isInitialized_) {
        return DebugLog("[NotifFrame] ShowItem DROP(not initialized) " + Describe(card));
    }
    // Nothing is there to be cleared.
    if (!page_ && JsonGetCString(card, "state") == "cleared") return;
    if (pageState_ == PageState::Ready) {
        DebugLog("[NotifFrame] ShowItem EXEC " + Describe(card));
        PrepareWindow();
        return page_->RunScript("if (window.showNotification) { window.showNotification(" +
                                JsonToCString(card) + "); }");
    }
    pending_.push_back(card);
    DebugLog(QString("[NotifFrame] ShowItem QUEUE(webview=%1) %2 pending=%3")
                 .arg(page_ != nullptr)
                 .arg(Describe(card))
                 .arg(pending_.size()));
    if (pageState_ == PageState::Absent) LoadPage();
}

void CNotificationFrame::Reposition() {
    setGeometry(ComputeRect());
}

void CNotificationFrame::ExecuteScript(const QString& script) {
    if (pageState_ == PageState::Ready) page_->RunScript(script);
}

void CNotificationFrame::ExecuteScriptIf(const QString& condition,
                                         const std::function<QString()>& makeScript) {
    if (pageState_ == PageState::Ready) page_->RunScriptIf(condition, makeScript);
}

void CNotificationFrame::CreatePage() {
    page_ = createPage_();
    InstallPageScripts(*page_);
    page_->SetDocumentScript("init data",
                             "window._kelInitData = Object.assign({}, window._kelInitData, { appName: " +
                                 JsStringLiteral(AppSettings::Get().GetDisplayName()) + " });");
    InstallNewWindowPolicy(*page_, "notif");
    // After the third failure the next card makes a new page, which may fail as often.
    InstallProcessFailedPolicy(
        *page_, processFailure_, "notif", [this] { LoadPage(); },
        [this] {
            processFailure_ = {};
            DestroyPage();
        });
    page_->SetMessageHandler([this](const QString& text) { OnMessage(text); });
    page_->SetNavigationTest([this](const NavigationStart& start) { return OnNavigationStarting(start); });
    page_->SetContentLoadingHandler([this] { OnContentLoading(); });
    page_->SetNavigationCompletedHandler(
        [this](const NavigationResult& result) { OnNavigationCompleted(result); });
    layout()->addWidget(page_->GetWidget());
    PrepareWindow();
}

void CNotificationFrame::LoadPage() {
    if (!page_) CreatePage();
    pageState_ = PageState::Awaited;
    HideCards();
    page_->Load(GetFrontendPageUrl(kPage));
    // Nobody sees it yet, but a page draws only in a window that is shown. Not before the load, which gives
    // the page its view: Qt would then make another window, and everybody would see that.
    show();
}

void CNotificationFrame::DestroyPage() {
    page_.reset();
    pageState_ = PageState::Absent;
    HideCards();
}

// The old document's cards are gone.
void CNotificationFrame::OnContentLoading() {
    pageState_ = PageState::Loading;
    HideCards();
}

void CNotificationFrame::OnNavigationCompleted(const NavigationResult& result) {
    if (result.error == LoadError::Cancelled) return;
    const bool isThere = result.IsSuccess() && result.httpStatus < 400;
    pageState_ = isThere ? PageState::Ready : PageState::Absent;
    if (!isInitialized_) return page_->Suspend();
    if (!isThere) return loadRetry_.StartOnce(kRetryPause);
    for (const Json::Value& card : std::exchange(pending_, {})) ShowItem(card);
}

// A link in a card opens in the browser: the cards to come need the page.
bool CNotificationFrame::OnNavigationStarting(const NavigationStart& start) {
    if (pageState_ != PageState::Ready || start.address == page_->GetAddress()) return true;
    OpenInExternalBrowser(start.address.toString(QUrl::FullyEncoded), {});
    return false;
}

void CNotificationFrame::OnMessage(const QString& text) {
    // The old document lives on until the new one begins. Its cards may be those of who has signed out.
    if (pageState_ == PageState::Awaited || pageState_ == PageState::Absent) return;
    const Json::Value message = ParseJsonText(text);
    const QString action = JsonGetCString(message, "action");
    if (action == "setVisibleRegions") {
        UpdateVisibility(ReadRects(JsonGetMember(message, "rects"), devicePixelRatioF()));
    } else if (action == "setClickThrough") {
        JsonGetBool(message, "value") ? HideCards() : UpdateVisibility({rect()});
    } else if (!action.isEmpty() && handler_) {
        handler_(message);
    }
}

// For the next card: the user may have chosen another corner, or changed the desktop.
void CNotificationFrame::PrepareWindow() {
    Reposition();
    page_->SetBackgroundColor(IsCompositorRunning() ? Qt::transparent : Qt::white);
    raise();
}

void CNotificationFrame::UpdateVisibility(const std::vector<QRect>& cards) {
    QRegion region;
    for (const QRect& card : cards) region += card & rect();
    if (region.isEmpty()) return HideCards();

    setMask(region);
    if (HasCards()) return;
    DebugLog(QString("[NotifFrame] hidden -> SHOW (cards=%1)").arg(cards.size()));
    setAttribute(Qt::WA_DontShowOnScreen, false);
    HideFromTaskBar(*windowHandle());
    windowHandle()->show();
}

void CNotificationFrame::HideCards() {
    if (!HasCards()) return;
    DebugLog("[NotifFrame] visible -> HIDE (cards=0)");
    hide();
    setAttribute(Qt::WA_DontShowOnScreen);
    show();
}
