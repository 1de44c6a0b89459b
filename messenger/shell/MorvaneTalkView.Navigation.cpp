// Where the main page goes, and what happens when it doesn't get there.

#include <utility>

#include "messenger/common/Log.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/shell/MorvaneTalkView.h"
#include "platform/Clock.h"

namespace {

constexpr char kIndexPage[] = "index.html";
constexpr int64_t kLoopWindowMs = 10'000;
constexpr size_t kLoopNavigations = 7;
constexpr std::chrono::seconds kPatience(15);

// Whether the front end stands, and not a page that only came in its place.
constexpr char kRootProbe[] =
    "(function(){try{return document.getElementById('root')?'1':'0';}catch(e){return '0';}})();";

QString GetErrorReason(const NavigationResult& result) {
    if (result.httpStatus == 0 && result.error == LoadError::Disconnected) return "network";
    if (result.httpStatus == 0 && result.error == LoadError::TimedOut) return "timeout";
    return "unavailable";
}

}  // namespace

void CMorvaneTalkView::LoadAppPage() {
    appPageUrl_ = search_.GetUrl(kIndexPage);
    page_->Load(appPageUrl_);
    if (!IsErrorPageShown()) loadLimit_.StartOnce(kPatience);  // that one has a patience of its own
}

// Whether it is the front end's own page that has failed, say, and not one to which a link led. Asked for no
// version, the server may lead to its newest.
bool CMorvaneTalkView::IsAtAppPage() const {
    const QUrl address = page_->GetAddress();
    return address.fileName() == kIndexPage &&
           address.toString().startsWith(QUrl(appPageUrl_).toString(QUrl::RemoveFilename));
}

bool CMorvaneTalkView::NavigateToIndexIfChanged() {
    if (GetFrontendPageUrl(kIndexPage) == appPageUrl_) return false;
    search_.Begin(GetRestBaseUrl());
    LoadAppPage();
    return true;
}

// A front end that loads itself over and over would keep machine and server busy and show nothing. It stops
// until the user tries again.
bool CMorvaneTalkView::OnNavigationStarting(const NavigationStart& start) {
    const bool isWebPage = start.address.scheme() == "https" || start.address.scheme() == "http";
    if (start.isRedirect || !isWebPage) return true;
    const QString address = start.address.toString(QUrl::RemoveQuery | QUrl::RemoveFragment);
    if (navigationBlocked_) {
        DebugLog("[NavLoop] 차단 중 — 이동 취소: " + address);
        return false;
    }
    const int64_t now = TickMs();
    std::erase_if(navigationStamps_, [now](int64_t stamp) { return now - stamp > kLoopWindowMs; });
    navigationStamps_.push_back(now);
    if (navigationStamps_.size() < kLoopNavigations) return true;

    DebugLog(
        QString(
            "[NavLoop] %1ms 안에 최상위 이동 %2회 — 리로드 루프로 판단, 이동 중단·안내 표시. 마지막 이동: ")
            .arg(kLoopWindowMs)
            .arg(navigationStamps_.size()) +
        address);
    navigationBlocked_ = true;
    loadLimit_.Stop();
    ShowErrorPage("reload-loop");
    return false;
}

void CMorvaneTalkView::ResetNavLoopGuard() {
    if (navigationBlocked_) DebugLog("[NavLoop] 차단 해제 (다시 시도)");
    navigationBlocked_ = false;
    navigationStamps_.clear();
}

void CMorvaneTalkView::OnNavigationCompleted(const NavigationResult& result) {
    if (onFirstLoad_) {
        std::exchange(onFirstLoad_, {})();
        bridge_.OnAppStart();
    }
    if (result.error == LoadError::Cancelled) return;  // by the next one
    loadLimit_.Stop();
    if (result.httpStatus == 404 && LoadWithoutNext("404")) return;

    const bool isServerError = result.httpStatus >= 500 && result.httpStatus < 600;
    if (result.IsSuccess() && result.httpStatus != 404 && !isServerError) return OnMainPageLoaded();
    // Who has waited so long is told at once. The error page goes on elsewhere.
    const bool mayGoOn = result.error != LoadError::TimedOut;
    if (!mayGoOn || !LoadFromOtherServer()) ShowErrorPage(GetErrorReason(result));
}

void CMorvaneTalkView::OnMainPageLoaded() {
    bridge_.ResetPresenceSubscriptions();
    bridge_.TellPopupChannels();
    FollowLoadedVersion();
    page_->RunScript(kRootProbe, [this](const QString& answer) {
        if (answer == "\"1\"") {
            if (IsAtAppPage()) search_.OnFound();
            return HideErrorOverlay();
        }
        // What stands between us and the server may answer in its place, with a page that stays for ever.
        if (answer != "\"0\"" || !IsAtAppPage()) return;
        if (LoadWithoutNext("대체") || LoadFromOtherServer() || IsErrorPageShown()) return;
        ShowErrorPage("unavailable");
    });
}

// The server may not have the version or the skin that its settings name.
bool CMorvaneTalkView::LoadWithoutNext(const QString& cause) {
    if (!IsAtAppPage()) return false;
    const QString oldUrl = appPageUrl_;
    if (!search_.LeaveOutNext()) {
        DebugLog("[SPA] 메인 문서 " + cause + " — 자가복구 소진, 안내 화면 (url=" + appPageUrl_ + ")");
        return false;
    }
    LoadAppPage();
    DebugLog("[SPA] 메인 문서 " + cause + " — 자가복구 1회: " + oldUrl + " → " + appPageUrl_);
    return true;
}

bool CMorvaneTalkView::LoadFromOtherServer() {
    if (!IsAtAppPage() || !search_.TurnToOtherServer()) return false;
    LoadAppPage();
    return true;
}

// The server may have led to another version than the one asked for: that one needn't be loaded again.
void CMorvaneTalkView::FollowLoadedVersion() {
    const QString version = ExtractFrontendVersionFromUrl(page_->GetAddress().toString(), kIndexPage);
    if (version.isEmpty() || ExtractFrontendVersionFromUrl(appPageUrl_, kIndexPage).isEmpty()) return;
    const QString url = BuildFrontendUrlWithVersion(kIndexPage, version);
    if (url == appPageUrl_) return;
    DebugLog("[SPA] 메인 문서가 다른 FE 버전 — 지금 주소 기록 맞춤: " + appPageUrl_ + " → " + url);
    appPageUrl_ = url;
}
