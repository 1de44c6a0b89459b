#include "messenger/bridge/WebView2Bridge.h"

#include "messenger/bridge/AutoSyncHandler.h"
#include "messenger/bridge/DesktopHandler.h"
#include "messenger/bridge/HttpRouteHandler.h"
#include "messenger/bridge/KelSendHandler.h"
#include "messenger/bridge/MainWindowHandler.h"
#include "messenger/bridge/NotificationHandler.h"
#include "messenger/bridge/PacketHandler.h"
#include "messenger/bridge/PageApiHandler.h"
#include "messenger/bridge/PopupHandler.h"
#include "messenger/bridge/ServerPushes.h"
#include "messenger/bridge/ServerSession.h"
#include "messenger/bridge/UcHandler.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/channels/RoomHandler.h"
#include "messenger/chat/BurnHandler.h"
#include "messenger/chat/ChatHandler.h"
#include "messenger/chat/LocalRetentionHandler.h"
#include "messenger/common/ProcessState.h"
#include "messenger/directory/ConfigHandler.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/directory/PresenceHandler.h"
#include "messenger/directory/PresenceMonitor.h"
#include "messenger/files/CollectionHandler.h"
#include "messenger/files/FileHandler.h"
#include "messenger/files/ThumbnailHandler.h"
#include "messenger/files/UploadChunkHandler.h"
#include "messenger/files/UrlMetaHandler.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/mentions/MentionHandler.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/notes/MessageHandler.h"
#include "messenger/notes/NotiHandler.h"
#include "messenger/page/LocalPrefsHandler.h"
#include "messenger/page/Preferences.h"
#include "messenger/page/SettingsHandler.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/projects/ProjectSync.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DBQueue.h"
#include "messenger/sync/SyncCacheV3Tracker.h"
#include "messenger/sync/SyncSeqEngine.h"
#include "messenger/update/UpdateHandler.h"
#include "messenger/windows/CaptureHandler.h"
#include "messenger/windows/NotificationFrame.h"
#include "messenger/windows/PopupWindowPool.h"

CWebView2Bridge::CWebView2Bridge(ServerSession& session, CredentialStore& credentials,
                                 CPopupWindowPool& popups, CNotificationFrame& toast,
                                 const CExtensionRegistry& extensions)
    : session_(session),
      popups_(popups),
      toast_(toast),
      syncEngine_(std::make_unique<CSyncSeqEngine>(session.GetRouter())),
      login_(std::make_unique<CLoginHandler>(session.GetKelClient(), session.GetHttpClient(),
                                             session.GetUserDirectory(), credentials, *syncEngine_)),
      orgSync_(std::make_unique<COrgSyncHandler>(session.GetUserDirectory(), session.GetHttpClient())),
      config_(std::make_unique<CConfigHandler>()),
      presenceMonitor_(std::make_unique<CPresenceMonitor>(session.GetRouter(),
                                                          [this](int presence) {
                                                              if (mainWindow_)
                                                                  mainWindow_->SetTrayPresence(presence);
                                                          })),
      presence_(std::make_unique<CPresenceHandler>(
          CPresenceHandler::Parts{*presenceMonitor_, *orgSync_, session.GetUserDirectory()})),
      channelSync_(std::make_unique<CChannelSyncHandler>(session.GetChannelCache())),
      rooms_(std::make_unique<CRoomHandler>(session.GetChannelCache(), session.GetUserDirectory(),
                                            *channelSync_)),
      chat_(std::make_unique<CChatHandler>(session.GetChannelCache(), session.GetUserDirectory(),
                                           *channelSync_, *syncEngine_, session.GetHttpClient())),
      burn_(std::make_unique<CBurnHandler>()),
      retention_(std::make_unique<CLocalRetentionHandler>(session.GetChannelCache())),
      notes_(std::make_unique<CMessageHandler>(session.GetUserDirectory(), *syncEngine_)),
      notifications_(std::make_unique<CNotiHandler>(*syncEngine_)),
      chunkStore_(std::make_unique<CUploadChunkStore>()),
      chunks_(std::make_unique<CUploadChunkHandler>(*chunkStore_)),
      files_(std::make_unique<CFileHandler>(session.GetTransferClient(), session.GetHttpClient(),
                                            session.GetUserDirectory(), *chunkStore_)),
      thumbnails_(std::make_unique<CThumbnailHandler>(session.GetTransferClient())),
      collection_(std::make_unique<CCollectionHandler>(session.GetUserDirectory())),
      previews_(std::make_unique<CUrlMetaHandler>(session.GetTransferClient())),
      mentions_(std::make_unique<CMentionHandler>(session.GetUserDirectory(), session.GetChannelCache())),
      projects_(std::make_unique<CProjectSync>(session.GetHttpClient())),
      pageApi_(std::make_unique<CPageApiHandler>(*projects_, session.GetHttpClient())),
      kelSend_(std::make_unique<CKelSendHandler>()),
      uc_(std::make_unique<CUcHandler>(session.GetHttpClient())),
      httpRoute_(std::make_unique<CHttpRouteHandler>(session.GetHttpClient(), *uc_)),
      mainWindowHandler_(std::make_unique<CMainWindowHandler>()),
      popupHandler_(std::make_unique<CPopupHandler>(session, popups, *channelSync_)),
      autoSync_(std::make_unique<CAutoSyncHandler>(CAutoSyncHandler::Parts{
          session.GetKelClient(), *syncEngine_, *presence_, *presenceMonitor_, *orgSync_, *config_,
          *channelSync_, *retention_, *notes_, *notifications_, *projects_, *popupHandler_})),
      captureHandler_(std::make_unique<CCaptureHandler>(popups)),
      desktopHandler_(std::make_unique<CDesktopHandler>()),
      toastHandler_(std::make_unique<CNotificationHandler>(popups, toast)),
      packetHandler_(
          std::make_unique<CPacketHandler>(session.GetNetworkThread(), session.GetKelClient(), *this)),
      update_(std::make_unique<CUpdateHandler>()),
      settings_(std::make_unique<CSettingsHandler>([&toast] { toast.Reposition(); })),
      prefs_(std::make_unique<CLocalPrefsHandler>()),
      handlers_{login_.get(),          orgSync_.get(),
                config_.get(),         burn_.get(),
                retention_.get(),      channelSync_.get(),
                rooms_.get(),          chat_.get(),
                notes_.get(),          notifications_.get(),
                chunks_.get(),         files_.get(),
                thumbnails_.get(),     collection_.get(),
                previews_.get(),       mentions_.get(),
                projects_.get(),       pageApi_.get(),
                kelSend_.get(),        uc_.get(),
                httpRoute_.get(),      mainWindowHandler_.get(),
                popupHandler_.get(),   captureHandler_.get(),
                desktopHandler_.get(), toastHandler_.get(),
                packetHandler_.get(),  update_.get(),
                settings_.get(),       prefs_.get(),
                presence_.get(),       autoSync_.get()},
      pushes_(std::make_unique<CServerPushes>(
          CServerPushes::Parts{*this, handlers_, session.GetUserDirectory(), *presence_, *uc_, *syncEngine_,
                               session.GetChannelCache(), *burn_, *notes_, *projects_, *popupHandler_})),
      reconnect_([this] { login_->AutoLogin({.action = "autoLogin"}, Json::objectValue); }) {
    handlers_.insert(handlers_.end(), extensions.GetHandlers().begin(), extensions.GetHandlers().end());
    for (ICommandHandler* handler : handlers_) {
        handler->SetBridge(this);
        handler->SetRouter(&session.GetRouter());
    }
    for (const CExtensionRegistry::FileHook& hook : extensions.GetFileHooks()) {
        hook({session.GetTransferClient(), *chunkStore_, session.GetUserDirectory()});
    }
    login_->SetAutoSyncStarter([this] {
        ApplyZoomFactor(GetZoomFactor());
        orgSync_->SetLoginStartTick(login_->GetLoginStartTick());
        autoSync_->Start();
    });
    update_->SetLoginHandoffProvider(
        {.keep = [this](auto onKept) { login_->GetRestartResumeCredential(std::move(onKept)); },
         .drop = [&credentials] { credentials.DeleteRestartResumeLogin(); }});
    ConnectToSession();
    BuildCommandTable(extensions);
    popups_.SetBridge(this);
    toast_.SetHandler([this](const Json::Value& message) { toastHandler_->OnToastMessage(message); });
}

CWebView2Bridge::~CWebView2Bridge() {
    Shutdown();
    LetGoOfSession();
}

void CWebView2Bridge::ConnectToSession() {
    session_.SetListener(this);
    KelClient& kelClient = session_.GetKelClient();
    kelClient.SetHiOfferProvider([this] { return syncEngine_->BuildHiOffer(); });
    kelClient.SetNoopHooks(
        [] { return GetSyncCacheV3Tracker().BuildCheck(); },
        [](const Json::Value& answer) { GetSyncCacheV3Tracker().OnCheckResponse(answer); });
    CHttpClient& httpClient = session_.GetHttpClient();
    httpClient.SetRefreshRunner(
        [this](CHttpClient::RefreshCallback onDone) { login_->RefreshAccessToken(std::move(onDone)); });
    httpClient.SetOnRefreshRefused([this] { ForceLogout("REST refresh 거부"); });
    httpClient.SetOnTokenChanged([this](const QString& token) { SyncTokenToMain(token); });
    DBMgr::GetInstance().SetOnDamage([this] { session_.RenewDamagedStore(); });
    DBMgr::GetInstance().SetOnImported([this] { channelSync_->OnPrevDataImported(); });
    session_.GetRouter().SetOnAnswerLost([this] { autoSync_->OnAnswerLost(); });
    CSubscribeMgr::GetInstance().SetSubscriber(orgSync_.get());
    WindowCapsRegistry::Instance().SetChangedCallback([this] { burn_->SendCapsUpdate(); });
}

void CWebView2Bridge::LetGoOfSession() {
    session_.SetListener(nullptr);
    session_.GetKelClient().SetHiOfferProvider({});
    session_.GetKelClient().SetNoopHooks({}, {});
    session_.GetHttpClient().SetRefreshRunner({});
    session_.GetHttpClient().SetOnRefreshRefused({});
    session_.GetHttpClient().SetOnTokenChanged({});
    DBMgr::GetInstance().SetOnDamage({});
    DBMgr::GetInstance().SetOnImported({});
    session_.GetRouter().SetOnAnswerLost({});
    CSubscribeMgr::GetInstance().SetSubscriber(nullptr);
    WindowCapsRegistry::Instance().SetChangedCallback({});
}

void CWebView2Bridge::Attach(PageHost& mainPage, IMainWindow& mainWindow) {
    mainPage_ = &mainPage;
    mainWindow_ = &mainWindow;
    mainPage.SetMessageHandler([this](const QString& text) { DispatchMessage(text); });
}

IPopupWindows& CWebView2Bridge::GetPopups() {
    return popups_;
}

void CWebView2Bridge::OnAppStart() {
    update_->OnAppStart();
}

void CWebView2Bridge::MakeWay() {
    update_->MakeWay();
}

void CWebView2Bridge::OnAppExit() {
    popups_.DestroyAll();  // while the stores still take where they were
    toast_.Shutdown();
    GetAppExitingFlag() = true;  // from here on the stores take no jobs
    DBQueue::GetInstance().Shutdown();
    reconnect_.Disable();
    if (!session_.GetKelClient().IsIdle()) session_.GetKelClient().Disconnect("APP_EXIT");
}

void CWebView2Bridge::Shutdown() {
    if (isShutDown_) return;
    isShutDown_ = true;
    reconnect_.Disable();
    if (!session_.GetKelClient().IsIdle()) session_.GetKelClient().Disconnect("BRIDGE_SHUTDOWN");
    if (mainPage_) mainPage_->SetMessageHandler({});
    mainPage_ = nullptr;
    mainWindow_ = nullptr;
    popups_.SetBridge(nullptr);
    toast_.SetHandler({});
    ResetHandlers();
}
