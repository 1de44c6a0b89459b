#include "messenger/windows/PagePolicies.h"

#include <QFileInfo>
#include <QMessageBox>
#include <QPushButton>
#include <algorithm>
#include <map>
#include <optional>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Log.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/page/ShellCapabilities.h"
#include "messenger/page/TrustedServers.h"
#include "messenger/windows/ExternalBrowser.h"
#include "platform/Clock.h"
#include "platform/DetachedProgram.h"
#include "platform/Folders.h"

namespace {

constexpr int64_t kFailureWindowMs = 60'000;
constexpr int kFailuresToGiveUp = 3;
constexpr int64_t kDoubleClickMs = 2'000;

// What the program posts reaches the page's own listeners too.
constexpr char kMessageRelay[] =
    "window.chrome.webview.addEventListener('message',function(e){"
    "window.dispatchEvent(new MessageEvent('message',{data:e.data}));});";

// The objects that the front end calls the program through.
constexpr char kBridgeShim[] =
    "window.WindowsBridge={postMessage:function(msg){window.chrome.webview.postMessage(msg);}};"
    "(function(){"
    "function post(action){return function(data){"
    "window.chrome.webview.postMessage(JSON.stringify({action:action,data:data}));};}"
    "window.NativeBridge={Send:post('send'),Connect:post('connect'),Disconnect:post('disconnect'),"
    "OpenWindow:post('openWindow'),SetCredential:post('SetCredential')};"
    "})();";

QString TextOf(const QUrl& address) {
    return address.toString(QUrl::FullyEncoded);
}

void OnWebViewProcessFailed(const ProcessFailure& failure, ProcessFailedPolicyState& state,
                            const QString& tag, const std::function<void()>& recover,
                            const std::function<void()>& giveUp) {
    DebugLog(QString::asprintf("[ProcFail:%s] kind=1 reason=%d exitCode=0x%08X proc=''", qUtf8Printable(tag),
                               failure.reason, failure.exitCode));
    const int64_t now = TickMs();
    if (state.windowStartMs == 0 || now - state.windowStartMs > kFailureWindowMs)
        state = {.windowStartMs = now};
    ++state.count;
    if (state.count < kFailuresToGiveUp) {
        DebugLog(QString("[ProcFail:%1] 복구 시도 (창내 %2회)").arg(tag).arg(state.count));
        if (recover) recover();
    } else if (!state.hasGivenUp) {
        state.hasGivenUp = true;
        DebugLog(QString("[ProcFail:%1] 60초 %2회 — 자동복구 중단, 정책 실행").arg(tag).arg(state.count));
        if (giveUp) giveUp();
    }
}

// The milliseconds since this address was opened, when that was the first half of a double click.
std::optional<int64_t> FindDoubleClick(const QString& url) {
    static QString lastUrl;
    static int64_t lastOpenedMs = 0;
    const int64_t elapsed = TickMs() - lastOpenedMs;
    if (lastOpenedMs != 0 && elapsed < kDoubleClickMs && url == lastUrl) return elapsed;
    lastUrl = url;
    lastOpenedMs = TickMs();
    return {};
}

void OnNewWindowRequested(const QString& url, const QString& tag) {
    if (const std::optional<int64_t> elapsed = FindDoubleClick(url)) {
        return DebugLog(
            QString("[NewWindow:%1] 같은 URL %2ms 안 재요청 → 무시(창 중복 방지)").arg(tag).arg(*elapsed));
    }
    if (IsSafeHttpUrl(url)) OpenAddress(QUrl(url));
}

// The one beside the messenger, else the one that this desktop knows for the scheme.
bool FindRemoteAppExecutable(const QString& url) {
    const QString folder = GetProgramDir() + "/qz_remote";
    const QString program = folder + "/qz_remote";
    if (QFileInfo(program).isExecutable()) {
        return StartOwnProgram(program, {url}, folder, EngineSettings::Keep);
    }
    return OpenAddress(QUrl(url));
}

// Tells the remote-control program which server it works with, unless the page has, and that it may trust it.
QString AddServerParameter(const QString& url, const QString& serverOrigin) {
    if (serverOrigin.isEmpty() || url.contains("&be=") || url.contains("?be=")) return url;
    RecordTrustedServer(serverOrigin);
    return url + (url.contains('?') ? "&be=" : "?be=") + QUrl::toPercentEncoding(serverOrigin);
}

void OnLaunchingExternalUriScheme(const QString& url, const QString& initiator, const QString& tag) {
    const QString shortUrl = RedactUrlQuery(url);
    if (!IsTrustedPageOrigin(initiator)) {
        return DebugLog(
            QString("[ExtScheme:%1] 비신뢰 origin 차단 origin='%2' uri=%3").arg(tag, initiator, shortUrl));
    }
    if (FindDoubleClick(url)) return;  // the link serves once: the second program would only have an error
    const QString serverOrigin = GetRestOrigin();
    if (FindRemoteAppExecutable(AddServerParameter(url, serverOrigin))) {
        DebugLog(QString("[ExtScheme:%1] 실행 %2 be=%3")
                     .arg(tag, shortUrl, serverOrigin.isEmpty() ? "(없음)" : serverOrigin));
    } else {
        DebugLog(QString("[ExtScheme:%1] ShellExecute 실패(%2) %3 — qz_remote 미설치 추정")
                     .arg(tag)
                     .arg(ENOENT)
                     .arg(shortUrl));
    }
}

void AskForDevices(QWidget* page, const std::vector<MediaDevice>& devices, const PageHost::Answer& answer) {
    const QString names = devices.size() > 1                           ? "마이크와 카메라를"
                          : devices.front() == MediaDevice::Microphone ? "마이크를"
                                                                       : "카메라를";
    const QString name = AppSettings::Get().GetDisplayName();
    auto* question = new QMessageBox(QMessageBox::Question, name,
                                     QString("%1에서 %2 사용하도록 허용할까요?").arg(name, names),
                                     QMessageBox::NoButton, page);
    question->setAttribute(Qt::WA_DeleteOnClose);
    const QPushButton* allow = question->addButton("허용", QMessageBox::AcceptRole);
    question->addButton("차단", QMessageBox::RejectRole);
    QObject::connect(question, &QDialog::finished, page, [=] { answer(question->clickedButton() == allow); });
    question->open();
}

void OnMediaRequested(QWidget* page, std::vector<MediaDevice> devices, const PageHost::Answer& answer) {
    static std::map<MediaDevice, bool> answers;
    const auto isRefused = [](MediaDevice device) { return answers.contains(device) && !answers[device]; };
    if (std::any_of(devices.begin(), devices.end(), isRefused)) return answer(false);
    std::erase_if(devices, [](MediaDevice device) { return answers.contains(device); });
    if (devices.empty()) return answer(true);
    AskForDevices(page, devices, [=](bool isAllowed) {
        for (const MediaDevice device : devices) answers[device] = isAllowed;
        answer(isAllowed);
    });
}

}  // namespace

void InstallPageScripts(PageHost& page) {
    page.SetDocumentScript("shell capabilities", BuildShellCapabilitiesScript());
    page.SetDocumentScript("message relay", kMessageRelay);
    page.SetDocumentScript("bridge shim", kBridgeShim);
}

void InstallProcessFailedPolicy(PageHost& page, ProcessFailedPolicyState& state, const QString& tag,
                                std::function<void()> recover, std::function<void()> giveUp) {
    page.SetProcessFailedHandler([&state, tag, recover, giveUp](const ProcessFailure& failure) {
        OnWebViewProcessFailed(failure, state, tag, recover, giveUp);
    });
}

void InstallNewWindowPolicy(PageHost& page, const QString& tag) {
    page.SetNewWindowHandler([tag](const QUrl& address) { OnNewWindowRequested(TextOf(address), tag); });
    DebugLog(QString("[NewWindow:%1] window.open → 기본 브라우저 핸들러 등록").arg(tag));
}

void InstallForeignDownloadPolicy(PageHost& page, const QString& tag) {
    page.SetForeignDownloadHandler(
        [tag](const QUrl& address) { OnNewWindowRequested(TextOf(address), tag); });
}

void InstallExternalSchemePolicy(PageHost& page, const QString& tag) {
    page.SetLaunchHandler([tag](const QUrl& address, const QUrl& initiator) {
        if (address.scheme() != kRemoteControlScheme) return;
        OnLaunchingExternalUriScheme(TextOf(address), TextOf(initiator), tag);
    });
    DebugLog(QString("[ExtScheme:%1] qzremote 스킴 핸들러 등록").arg(tag));
}

void InstallMediaRequestPolicy(PageHost& page) {
    page.SetMediaRequestHandler([&page](std::vector<MediaDevice> devices, const PageHost::Answer& answer) {
        OnMediaRequested(page.GetWidget(), std::move(devices), answer);
    });
}
