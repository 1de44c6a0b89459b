// Where the main page goes, and what happens when it doesn't get there.

#include <utility>

#include "messenger/common/Log.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/shell/MorvaneTalkView.h"
#include "platform/Clock.h"

namespace {

constexpr char kIndexPage[] = "index.html";
constexpr int64_t kLoopWindowMs = 10'000;
constexpr size_t kLoopNavigations = 7;

// Whether the front end stands, and not a page that only came in its place.
constexpr char kRootProbe[] =
    "(function(){try{return document.getElementById('root')?'1':'0';}catch(e){return '0';}})();";

QString GetErrorReason(const NavigationResult& result) {
    if (result.httpStatus == 0 && result.error == LoadError::Disconnected) return "network";
    if (result.httpStatus == 0 && result.error == LoadError::TimedOut) return "timeout";
    return "unavailable";
}

}  // namespace

void CMorvaneTalkView::LoadAppPage(const QString& url) {
    appPageUrl_ = url;
    page_->Load(url);
}

bool CMorvaneTalkView::NavigateToIndexIfChanged() {
    const QString url = GetFrontendPageUrl(kIndexPage);
    if (url == appPageUrl_) return false;
    LoadAppPage(url);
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
    ShowErrorPage("reload-loop");
    return false;
}

void CMorvaneTalkView::ResetNavLoopGuard() {
    if (navigationBlocked_) DebugLog("[NavLoop] 차단 해제 (다시 시도)");
    navigationBlocked_ = false;
    navigationStamps_.clear();
}

void CMorvaneTalkView::OnNavigationCompleted(const NavigationResult& result) {
    firstLoadLimit_.Stop();
    if (onFirstLoad_) {
        std::exchange(onFirstLoad_, {})();
        bridge_.OnAppStart();
    }
    if (result.httpStatus == 404 && RepairFrontendVersion()) return;

    const bool isServerError = result.httpStatus >= 500 && result.httpStatus < 600;
    if (result.IsSuccess() && result.httpStatus != 404 && !isServerError) return OnMainPageLoaded();
    if (result.error != LoadError::Cancelled) ShowErrorPage(GetErrorReason(result));
}

void CMorvaneTalkView::OnMainPageLoaded() {
    frontendRepaired_ = false;
    bridge_.ResetPresenceSubscriptions();
    bridge_.TellPopupChannels();
    FollowLoadedVersion();
    page_->RunScript(kRootProbe, [this](const QString& answer) {
        if (answer == "\"1\"") return HideErrorOverlay();
        // What stands between us and the server may answer in its place, with a page that stays for ever.
        const bool isInPlaceOfFrontEnd =
            answer == "\"0\"" &&
            page_->GetAddress().matches(appPageUrl_, QUrl::RemoveQuery | QUrl::RemoveFragment);
        if (isInPlaceOfFrontEnd && !IsErrorPageShown()) ShowErrorPage("unavailable");
    });
}

// The server may not have the version that its settings name. Once, the page is loaded without it. That
// another page is missing, to which a link led, says nothing of versions.
bool CMorvaneTalkView::RepairFrontendVersion() {
    if (page_->GetAddress() != QUrl(appPageUrl_)) return false;
    if (!IsFrontendVersionUsable(frontendRepaired_)) {
        DebugLog("[SPA] 메인 문서 404 — 자가복구 소진, 안내 화면 (url=" + appPageUrl_ + ")");
        return false;
    }
    frontendRepaired_ = true;
    const QString oldUrl = appPageUrl_;
    const bool isDefault = oldUrl == GetDefaultFrontendPageUrl(kIndexPage);
    BlockFrontendCombo();
    LoadAppPage(isDefault ? GetDefaultFrontendPageUrl(kIndexPage) : GetFrontendPageUrl(kIndexPage));
    DebugLog("[SPA] 메인 문서 404 — 자가복구 1회: " + oldUrl + " → " + appPageUrl_);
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
