#include "remote/runner/viewer/ViewerWebView.h"

#include <QEvent>
#include <algorithm>
#include <chrono>
#include <utility>

#include "platform/DetachedProgram.h"
#include "remote/common/Json.h"
#include "remote/common/Log.h"
#include "remote/common/Origin.h"

namespace rc {

namespace {

constexpr double kMaxTopInset = 400;

// What the engine itself says: of a failure that it can't name, and of an answer that never came.
constexpr int kFailed = -2;
constexpr int kTimedOut = -7;

constexpr std::chrono::seconds kLongestSilence(30);

// The page posts objects, the program takes texts.
constexpr char kPostObjects[] =
    "(function(){const webview=window.chrome.webview,post=webview.postMessage;"
    "webview.postMessage=function(message){post(JSON.stringify(message));};})();";

// A page that consists of a text has all of it in its address.
std::string DescribeAddress(const QUrl& address) {
    return address.scheme() == "data" ? "about:blank" : address.toString(QUrl::FullyEncoded).toStdString();
}

void OpenInBrowser(const QUrl& address) {
    if (address.scheme() == "https" || address.scheme() == "http") OpenAddress(address);
}

}  // namespace

ViewerWebView::ViewerWebView(PageHostFactory createPage)
    : createPage_(std::move(createPage)), silence_([this] { Report(Event::LoadFailed, "", kTimedOut); }) {}

void ViewerWebView::SetParentWindow(QWidget* window) {
    parentWindow_ = window;
    window->installEventFilter(this);
    window->setAcceptDrops(true);
}

void ViewerWebView::Attach(const std::string& url, const std::string& html, EventCallback onEvent) {
    Detach();
    onEvent_ = std::move(onEvent);
    page_ = createPage_();
    if (!page_) return PostToUi(anchor_.GetTarget(), [this] { Report(Event::LoadFailed, "", kFailed); });
    SetUpPage();
    silence_.StartOnce(kLongestSilence);
    if (url.empty()) {
        page_->LoadText(QString::fromStdString(html));
    } else {
        page_->Load(QUrl(QString::fromStdString(url)));
    }
}

void ViewerWebView::SetUpPage() {
    page_->SetDocumentScript("post objects", kPostObjects);
    page_->SetMessageHandler([this](const QString& json) { OnWebMessage(json); });
    page_->SetNavigationTest([this](const NavigationStart&) {
        page_->GetWidget()->lower();  // nobody is to take what comes for the other PC
        return true;
    });
    page_->SetContentLoadingHandler([this] { silence_.Stop(); });
    page_->SetNavigationCompletedHandler(
        [this](const NavigationResult& result) { OnNavigationCompleted(result); });
    page_->SetProcessFailedHandler(
        [this](const ProcessFailure&) { Report(Event::SessionEnded, "connectionLost", 0); });
    page_->SetNewWindowHandler(OpenInBrowser);
    page_->SetFileDropHandler([this](const QStringList& paths) {
        if (onFilesDropped_) onFilesDropped_(paths);
    });
    page_->AllowWheelZoom();  // it is for the other PC
    page_->GetWidget()->setParent(parentWindow_);
    PlacePage();
    page_->GetWidget()->lower();  // the screens say that it is on its way
    page_->GetWidget()->show();
}

void ViewerWebView::Detach() {
    page_.reset();
    silence_.Stop();
    onEvent_ = {};
    expectedOrigin_.clear();
    hasLoaded_ = false;
}

void ViewerWebView::ExecuteScript(const std::string& script, std::function<void(bool)> onDone) {
    if (!page_) return onDone(false);
    page_->RunScript(QString::fromStdString(script) + "\ntrue",
                     [onDone](const QString& json) { onDone(json == "true"); });
}

void ViewerWebView::SetTopInset(double pixels) {
    topInset_ = static_cast<int>(std::clamp(pixels, 0.0, kMaxTopInset));
    PlacePage();
}

bool ViewerWebView::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Resize) PlacePage();
    const bool isDrag = event->type() == QEvent::DragEnter || event->type() == QEvent::DragMove ||
                        event->type() == QEvent::Drop;
    if (!isDrag || !page_) return false;
    static_cast<QObject*>(page_->GetWidget())->event(event);  // the band asks for files, too
    return true;
}

void ViewerWebView::PlacePage() {
    if (!page_ || !parentWindow_) return;
    const int top = std::min(topInset_, parentWindow_->height());
    page_->GetWidget()->setGeometry(parentWindow_->rect().adjusted(0, top, 0, 0));
}

void ViewerWebView::OnWebMessage(const QString& json) {
    if (expectedOrigin_.empty()) return;
    rcjson::Value message;
    const bool isValid = OriginMatches(expectedOrigin_, DescribeAddress(page_->GetAddress())) &&
                         rcjson::Parse(json.toStdString(), message) &&
                         message.GetString("type") == "qzremote:sessionEnded";
    if (!isValid) return Log(LogLevel::Warn, "viewer session event rejected: origin or payload");
    const std::string reason = message.GetString("reason");
    if (reason != "localEnded" && reason != "peerEnded" && reason != "connectionLost") {
        return Log(LogLevel::Warn, "viewer session event rejected: reason");
    }
    Report(Event::SessionEnded, reason, 0);
}

void ViewerWebView::OnNavigationCompleted(const NavigationResult& result) {
    if (result.httpStatus >= 400) return Report(Event::HttpError, "", result.httpStatus);
    if (result.IsSuccess()) {
        hasLoaded_ = true;
        page_->GetWidget()->raise();
        page_->GetWidget()->setFocus();
        return Report(Event::PageLoaded, DescribeAddress(page_->GetAddress()), 0);
    }
    // A link to a file, say: the page is still there.
    if (result.error == LoadError::Cancelled && hasLoaded_) return page_->GetWidget()->raise();
    Report(Event::LoadFailed, "", result.errorCode);
}

// By value: whoever hears of it may detach the page.
void ViewerWebView::Report(Event event, const std::string& text, int code) {
    if (const EventCallback onEvent = onEvent_) onEvent(event, text, code);
}

}  // namespace rc
