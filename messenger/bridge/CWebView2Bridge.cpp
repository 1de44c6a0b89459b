#include "messenger/bridge/CWebView2Bridge.h"

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/chat/ChatHandler.h"
#include "messenger/common/ProcessState.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/store/DBQueue.h"
#include "messenger/sync/SyncCacheV3Tracker.h"
#include "messenger/sync/SyncSeqEngine.h"

CWebView2Bridge::CWebView2Bridge(const SessionParts& session, const CExtensionRegistry& extensions)
    : session_(session),
      syncEngine_(std::make_unique<CSyncSeqEngine>(session.router)),
      login_(std::make_unique<CLoginHandler>(session.kelClient, session.httpClient, session.userDirectory,
                                             session.credentials, *syncEngine_)),
      orgSync_(std::make_unique<COrgSyncHandler>(session.userDirectory)),
      channelSync_(std::make_unique<CChannelSyncHandler>(session.channelCache, session.userDirectory)),
      chat_(std::make_unique<CChatHandler>(session.channelCache, session.userDirectory, *channelSync_,
                                           *syncEngine_)),
      handlers_{login_.get(), orgSync_.get(), channelSync_.get(), chat_.get()},
      reconnect_([this] { login_->AutoLogin({.action = "autoLogin"}, Json::objectValue); }) {
    handlers_.insert(handlers_.end(), extensions.GetHandlers().begin(), extensions.GetHandlers().end());
    for (ICommandHandler* handler : handlers_) {
        handler->SetBridge(this);
        handler->SetRouter(&session.router);
    }
    login_->SetAutoSyncStarter([this] { StartAutoSync(); });
    orgSync_->SetReadyCallback([this](const QString& eventName) { EmitReadyEvent(eventName); });
    channelSync_->SetReadyCallback([this](const QString& eventName) { EmitReadyEvent(eventName); });
    WireSyncEngine();
    CSubscribeMgr::GetInstance().SetSubscriber(orgSync_.get());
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
    if (!session_.kelClient.IsIdle()) session_.kelClient.Disconnect("APP_EXIT");
}

void CWebView2Bridge::Shutdown() {
    if (isShutDown_) return;
    isShutDown_ = true;
    readyEvents_.clear();
    reconnect_.Disable();
    if (!session_.kelClient.IsIdle()) session_.kelClient.Disconnect("BRIDGE_SHUTDOWN");
    if (mainPage_) mainPage_->SetMessageHandler({});
    mainPage_ = nullptr;
    mainWindow_ = nullptr;
    for (ICommandHandler* handler : handlers_) handler->Reset();
}
