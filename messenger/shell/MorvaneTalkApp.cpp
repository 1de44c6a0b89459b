#include "messenger/shell/MorvaneTalkApp.h"

#include <QDir>
#include <QMessageBox>
#include <algorithm>
#include <chrono>

#include "messenger/bridge/ServerSession.h"
#include "messenger/common/AppSettings.h"
#include "messenger/common/CrashHandler.h"
#include "messenger/common/Instance.h"
#include "messenger/common/Log.h"
#include "messenger/files/DocStoreHandler.h"
#include "messenger/files/OriginalFiles.h"
#include "messenger/login/CredentialStore.h"
#include "messenger/login/PortalLaunch.h"
#include "messenger/page/AutoStart.h"
#include "messenger/page/ExtensionRegistry.h"
#include "messenger/page/FileFolders.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/page/Preferences.h"
#include "messenger/shell/BrowserArguments.h"
#include "messenger/shell/CommandLine.h"
#include "messenger/shell/InstallationHooks.h"
#include "messenger/shell/MainFrame.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DBQueue.h"
#include "messenger/store/DbKeyProvider.h"
#include "messenger/update/ColdGate.h"
#include "messenger/update/UpdateHandler.h"
#include "messenger/windows/CaptureStore.h"
#include "messenger/windows/NotificationFrame.h"
#include "messenger/windows/PagePolicies.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/DesktopEntries.h"
#include "platform/DetachedProgram.h"
#include "platform/DialogTexts.h"
#include "platform/ExitSignals.h"
#include "platform/Folders.h"
#include "platform/Keyring.h"
#include "platform/KeyringWindow.h"
#include "platform/WebEnvironment.h"
#include "platform/update/Installation.h"
#include "platform/web/WebEngine.h"

using namespace std::chrono_literals;

namespace {

constexpr char kKnownRestUrl[] = "morvanetalk.bootstrap.rest-url";

void PrepareConfiguration() {
    GetDeviceId();  // so that it exists from the first start on

    // An installation that was moved to another server must not go on with what the old one configured.
    DBMgr& stores = DBMgr::GetInstance();
    const QString restUrl = AppSettings::Get().GetRestUrl();
    if (restUrl == stores.GetConfig(kKnownRestUrl)) return;
    stores.ResetServerConfig();
    stores.SetConfig(kKnownRestUrl, restUrl);
}

// An updater keeps others out while it exchanges the program.
std::chrono::seconds GetPatience() {
    return std::max(GetTimeForUpdater(GetProgramDir()), 10s);
}

void TellUnusableFolder(const QString& folder) {
    TranslateDialogs();
    QMessageBox::critical(nullptr, AppSettings::Get().GetDisplayName(),
                          "데이터 폴더에 쓸 수 없어 프로그램을 시작할 수 없습니다.\n"
                          "폴더 권한과 디스크 공간을 확인한 뒤 다시 실행해 주세요.\n\n" +
                              folder);
}

}  // namespace

CMorvaneTalkApp::CMorvaneTalkApp(int& argc, char** argv) : QApplication(argc, argv) {
    setQuitOnLastWindowClosed(false);
    setWindowIcon(QIcon(":/shell/icon.png"));
}

CMorvaneTalkApp::~CMorvaneTalkApp() = default;

bool CMorvaneTalkApp::InitInstance(const QStringList& arguments) {
    LogQtMessages();
    QDir::setCurrent(GetUserProfileDir());

    if (RunInstallationHook(arguments)) return false;

    const QString commandLine = arguments.join(' ');
    DebugLog(QString("[PortalLaunch] InitInstance cmdline(len=%1): ").arg(commandLine.size()) +
             MaskCommandLine(commandLine));

    const QString launchUrl = FindLaunchUrl(arguments);
    if (!launchUrl.isEmpty() && HasEntryEnded(GetInstanceName() + ".desktop")) return false;
    if (!BecomeOnlyInstance(arguments, launchUrl)) return false;

    // A link would keep the login from being handed on to the next version, so its start waits.
    if (!GetResumeArgument(arguments).isEmpty()) instance_->StopListening();

    InstallCrashHandler();
    InitSessionLog();
    PrepareWebEnvironment();
    ColdGate gate(arguments.contains(kRestartAfterUpdate) ? ColdGate::Start::ForUpdate
                                                          : ColdGate::Start::Ordinary);
    const auto makesWay = [&] {
        const bool isOver = gate.Decide([&] { return TakeRestartArguments(arguments); },
                                        [&] { TouchRestartResumeLogin(GetDesktopKeyring(), arguments); });
        if (isOver) DebugLog("[PortalLaunch] ColdGate TRUE → 종료");
        return isOver;
    };
    // A version that crashes or hangs while it starts would never learn of the next one.
    if (gate.IsAfterCrash() && makesWay()) return false;
    // The keyring answers while the web engine starts. Where it is locked, the user sees first who wants it
    // open.
    HoldKeyringQuestions();
    credentials_ = std::make_unique<CredentialStore>(GetDesktopKeyring());
    DbKeyProvider::GetInstance().SetSources(AppSettings::Get().GetStoreKey(), GetDesktopKeyring());
    CaptureStore::CleanupLeftovers();
    StartDetachedJobThread(DeleteAbandonedTempFiles);
    StartDetachedJobThread([] {
        RefreshAutoStartValue();
        RepairRemoteAppScheme();
    });
    StartWebEngine();
    session_ = std::make_unique<ServerSession>();
    DBMgr::GetInstance().OpenCommonStore([this] {
        PrepareConfiguration();
        session_->OnConfigReadable();
    });
    if (!gate.IsAfterCrash() && makesWay()) return false;
    instance_->Listen();
    credentials_->TakeRestartResumeLogin(arguments);
    if (!launchUrl.isEmpty()) {
        const bool parsed = ParsePortalLaunchUrl(launchUrl);
        DebugLog(QString("[PortalLaunch] cold URL 파싱=%1 pending=%2 — FE checkPortalTicket 대기")
                     .arg(parsed)
                     .arg(!PendingPortalTicket().isEmpty()));
    }
    CDocStoreHandler::Instance().RegisterExtensions(CExtensionRegistry::Instance());
    CreateMainFrame();
    TranslateDialogs();
    DBMgr& stores = DBMgr::GetInstance();
    arguments.contains(kImportPrevData) ? stores.ImportPrevData() : stores.ResumePrevDataImport();
    return true;
}

bool CMorvaneTalkApp::BecomeOnlyInstance(const QStringList& arguments, const QString& launchUrl) {
    instance_ = std::make_unique<SingleInstance>(GetInstanceDataDir());
    if (arguments.contains(kRestartAfterUpdate) && instance_->TakeOver()) return true;
    const QString message = arguments.contains(kImportPrevData) ? kImportPrevData : launchUrl;
    switch (instance_->Claim(message, GetPatience())) {
        case SingleInstance::Start::Only:
            return !GivesWayToUpdater(arguments, message);
        case SingleInstance::Start::HandedOver:
            if (!launchUrl.isEmpty()) DebugLog("[PortalLaunch] 두번째 인스턴스 → warm WM_COPYDATA 포워딩");
            return false;
        case SingleInstance::Start::Failed:
            DebugLog("[PortalLaunch] 두번째 인스턴스 → 실행 중인 프로그램이 응답하지 않음");
            return false;
        case SingleInstance::Start::NoFolder:
            exitCode_ = 1;
            TellUnusableFolder(GetInstanceDataDir());
            return false;
    }
    return false;
}

// A start that comes while the program is updated would take the place of the one that has the login of the
// session before.
bool CMorvaneTalkApp::GivesWayToUpdater(const QStringList& arguments, const QString& message) {
    const bool isExpected = arguments.contains(kStartedByUpdater);
    const auto isAnotherToCome = [&] { return !isExpected && GetTimeForUpdater(GetProgramDir()) > 0s; };
    if (!isAnotherToCome() && FindSuccessor().isEmpty()) return false;
    do {
        if (instance_->GiveWay(message)) return true;
        if (instance_->Claim(message, GetPatience()) != SingleInstance::Start::Only) return true;
    } while (isAnotherToCome());
    const QString successor = FindSuccessor();  // the versions may have been exchanged only now
    if (successor.isEmpty()) return false;
    StartOwnProgram(successor, arguments);
    return true;
}

// The new version does what this start was to do, and opens what later ones have handed over meanwhile. Those
// that are still to come wait for it. Should it not come, this one opens all that.
QStringList CMorvaneTalkApp::TakeRestartArguments(QStringList arguments) {
    arguments.removeAll(kRestartAfterUpdate);
    arguments.removeAll(kStartedByUpdater);
    arguments += kStartedByUpdater;
    instance_->StopListening();
    arguments += instance_->GetWaiting();
    arguments.removeAll("");
    return arguments;
}

void CMorvaneTalkApp::StartWebEngine() {
    webEngine_ = std::make_unique<WebEngine>(WebEngine::Settings{
        .storageFolder = GetLocalAppDataDir() + "/" + GetInstanceName() + "/WebView2",
        .switches = BuildBrowserArguments(),
        .localScheme = kLocalPageScheme,
        .foldersByHost = {{kLocalPageHost, GetProgramDir() + "/html"},
                          {kThumbnailHost, GetThumbnailCacheFolder()}},
        .findersByHost = {{CaptureStore::kHost,
                           [](const LocalFileRequest& request) {
                               return CaptureStore::Instance().OnResourceRequested(request);
                           }}},
        .picturesByHost = {{OriginalFiles::kHost,
                            [](const QUrl& address, const PictureAnswer& answer) {
                                OriginalFiles::Instance().OnOriginalFileRequest(address, answer);
                            }}},
        .launchSchemes = {kRemoteControlScheme, kRetryScheme},
        .isTrusted = [](const QUrl& address) { return IsTrustedPageOrigin(address.toString()); },
    });
}

void CMorvaneTalkApp::CreateMainFrame() {
    const PageHostFactory createPage = [this] { return webEngine_->CreatePage(); };
    popups_ = std::make_unique<CPopupWindowPool>(createPage);
    toast_ = std::make_unique<CNotificationFrame>(createPage);
    mainFrame_ = std::make_unique<CMainFrame>(createPage, *session_, *credentials_, *popups_, *toast_,
                                              [this] { instance_->StopListening(); });
    CatchExitSignals([this] { mainFrame_->RequestExit(); });
    instance_->SetReceiver([this](const QString& url) {
        if (url == kImportPrevData) return DBMgr::GetInstance().ImportPrevData();
        if (url == kMakeWay) return mainFrame_->MakeWay();
        if (!url.isEmpty()) mainFrame_->OnCopyData(url);
        mainFrame_->OnShowMainWnd();
    });
}

bool CMorvaneTalkApp::event(QEvent* event) {
    if (event->type() != QEvent::Quit || !mainFrame_) return QApplication::event(event);
    session_->OnEndOfDesktop(ServerSession::EndOfDesktop::Logoff);
    mainFrame_->RequestExit();
    return true;
}

int CMorvaneTalkApp::ExitInstance() {
    mainFrame_.reset();
    toast_.reset();
    popups_.reset();
    session_.reset();
    credentials_.reset();
    webEngine_.reset();
    DBQueue::GetInstance().Shutdown();
    DBMgr::GetInstance().Shutdown();
    instance_.reset();  // last: from here on the next start finds the way free
    return exitCode_;
}
