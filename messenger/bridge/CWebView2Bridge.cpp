#include "messenger/bridge/CWebView2Bridge.h"

#include "messenger/common/ProcessState.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/store/DBQueue.h"
#include "messenger/sync/SyncCacheV3Tracker.h"

CWebView2Bridge::CWebView2Bridge(const SessionParts& session, const CExtensionRegistry& extensions)
    : session_(session),
      login_(session.kelClient, session.httpClient, session.userDirectory, session.credentials),
      orgSync_(session.userDirectory),
      syncEngine_(session.router),
      channelSync_(session.channelCache, session.userDirectory),
      chat_(session.channelCache, session.userDirectory, channelSync_, syncEngine_),
      handlers_{&login_, &orgSync_, &channelSync_, &chat_} {
    handlers_.insert(handlers_.end(), extensions.GetHandlers().begin(), extensions.GetHandlers().end());
    for (ICommandHandler* handler : handlers_) {
        handler->SetBridge(this);
        handler->SetRouter(&session.router);
    }
    login_.SetAutoSyncStarter([this] { StartAutoSync(); });
    orgSync_.SetReadyCallback([this](const QString& eventName) { EmitReadyEvent(eventName); });
    channelSync_.SetReadyCallback([this](const QString& eventName) { EmitReadyEvent(eventName); });
    CSubscribeMgr::GetInstance().SetSubscriber(&orgSync_);
    session.kelClient.SetListener(this);
    session.kelClient.SetNoopHooks(
        [] { return GetSyncCacheV3Tracker().BuildCheck(); },
        [](const Json::Value& answer) { GetSyncCacheV3Tracker().OnCheckResponse(answer); });
    BuildCommandTable(extensions);
}

CWebView2Bridge::~CWebView2Bridge() {
    Shutdown();
    session_.kelClient.SetListener(nullptr);
    CSubscribeMgr::GetInstance().SetSubscriber(nullptr);
}

void CWebView2Bridge::Attach(PageHost& mainPage, IMainWindow& mainWindow) {
    mainPage_ = &mainPage;
    mainWindow_ = &mainWindow;
    mainPage.SetMessageHandler([this](const QString& text) { DispatchMessage(text); });
}

void CWebView2Bridge::OnAppExit() {
    GetAppExitingFlag() = true;  // from here on the stores take no jobs
    DBQueue::GetInstance().Shutdown();
    reconnect_.Disable();
    if (session_.kelClient.IsConnected()) session_.kelClient.Disconnect("APP_EXIT");
}

void CWebView2Bridge::Shutdown() {
    if (isShutDown_) return;
    isShutDown_ = true;
    readyEvents_.clear();
    reconnect_.Disable();
    if (session_.kelClient.IsConnected()) session_.kelClient.Disconnect("BRIDGE_SHUTDOWN");
    if (mainPage_) mainPage_->SetMessageHandler({});
    mainPage_ = nullptr;
    mainWindow_ = nullptr;
    for (ICommandHandler* handler : handlers_) handler->Reset();
}
