// The pages' way into the program, and the program's way to the pages. It finds the command that a page asks
// for, carries the answers back, and owns the handlers of the commands. It also hears what happens to the Kel
// session, tells the pages and has lost sessions brought back.
//
// The main view owns the bridge, attaches it to the main page and shuts it down before that page goes. UI
// thread.
//
// A topic a file: requests in WebView2Bridge.Requests.cpp, answers and events in .Replies.cpp, the table of
// all commands in .Commands.cpp, the session in .Session.cpp, the tokens for the pages in .Tokens.cpp, what
// the windows tell each other in .Windows.cpp.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "messenger/bridge/IServerSessionListener.h"
#include "messenger/net/ReconnectScheduler.h"
#include "messenger/page/Command.h"
#include "messenger/page/ExtensionRegistry.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/page/IJsBridge.h"
#include "messenger/page/IMainWindow.h"
#include "platform/UiThread.h"
#include "platform/web/PageHost.h"

// The features stay out of this header, so that work on one of them doesn't build anew what uses the bridge.
class CAutoSyncHandler;
class CBurnHandler;
class CCaptureHandler;
class CChannelSyncHandler;
class CChatHandler;
class CCollectionHandler;
class CConfigHandler;
class CDesktopHandler;
class CFileHandler;
class CHttpRouteHandler;
class CKelSendHandler;
class CLocalPrefsHandler;
class CLocalRetentionHandler;
class CLoginHandler;
class CMainWindowHandler;
class CMentionHandler;
class CMessageHandler;
class CNotiHandler;
class CNotificationFrame;
class CNotificationHandler;
class COrgSyncHandler;
class CPageApiHandler;
class CPacketHandler;
class CPopupHandler;
class CPopupWindowPool;
class CPresenceHandler;
class CPresenceMonitor;
class CProjectSync;
class CRoomHandler;
class CServerPushes;
class CSettingsHandler;
class CThumbnailHandler;
class CUcHandler;
class CUpdateHandler;
class CUploadChunkHandler;
class CUploadChunkStore;
class CUrlMetaHandler;
class CredentialStore;
class CSyncSeqEngine;
class ServerSession;

class CWebView2Bridge final : public IJsBridge, public IServerSessionListener {
public:
    // Session, credentials and the other windows outlive it. From here on the session tells this bridge its
    // news, and the other windows' pages ask it.
    CWebView2Bridge(ServerSession& session, CredentialStore& credentials, CPopupWindowPool& popups,
                    CNotificationFrame& toast,
                    const CExtensionRegistry& extensions = CExtensionRegistry::Instance());
    ~CWebView2Bridge() override;

    // From here on the main page's requests are served. Page and window must stay until Shutdown().
    void Attach(PageHost& mainPage, IMainWindow& mainWindow);

    // A new document is in the main window. It subscribes to the people whom it shows by itself.
    void ResetPresenceSubscriptions();

    // The new document may want to know which rooms stand in windows of their own.
    void TellPopupChannels();

    // The first page is there: looks for new versions of the program from now on.
    void OnAppStart();

    // Keeps the login for the next start, and ends the program: a setup program exchanges it.
    void MakeWay();

    // First step of the program's end: closes the other windows, and stops whatever could still begin work or
    // reach the server.
    void OnAppExit();

    // Lets go of pages and windows and ends the handlers' session. Once; later calls do nothing.
    void Shutdown();

    // Of all commands that pages may ask for.
    QStringList GetActions() const;

    // IJsBridge
    void Resolve(const JsRequestContext& context, const Json::Value& value) override;
    void ResolveRaw(const JsRequestContext& context, const std::string& json) override;
    void Reject(const JsRequestContext& context, const Json::Value& error) override;
    void ResolveInMain(const JsRequestContext& context, const Json::Value& value) override;
    void RunRequestIdCallback(const QString& function, const QString& requestId,
                              const Json::Value& value) override;
    void ExecuteScriptEverywhere(const QString& script) override;
    void ExecuteScriptInMain(const QString& script) override;
    void PostToMain(const QString& json) override;
    bool PostToSource(const JsRequestContext& context, const QString& json) override;
    bool ResolveToSource(const JsRequestContext& context, const Json::Value& value) override;
    bool RejectToSource(const JsRequestContext& context, const Json::Value& error) override;
    void BroadcastEvent(const QString& json) override;
    void EmitKelPush(const Json::Value& command, const Json::Value& data) override;
    void EmitPresenceUpdate(const Json::Value& users) override;
    void SignalReadyOnce(const QString& eventName) override;
    void DispatchMessage(const QString& request) override;
    void DispatchWithContext(const JsRequestContext& origin, const QString& text) override;
    IMainWindow* GetMainWindow() override { return mainWindow_; }
    IPopupWindows& GetPopups() override;
    void OnSessionStarted() override;
    void OnReconnectAttemptFailed() override { reconnect_.OnFailure(); }
    void DisableReconnect() override { reconnect_.Disable(); }
    void EnableReconnect() override { reconnect_.Enable(); }
    void ForceLogout(const QString& reason) override;
    void ResetSessionState() override;
    void CompleteLogout() override;
    void RescheduleBurnDeadline() override;
    bool IsFeatureDisabled(const QString& feature) override;

    // IServerSessionListener
    void ReconnectNow(const QString& reason) override { reconnect_.AttemptNow(reason); }
    void OnSuspend() override;
    void OnPowerResume() override;
    void OnSessionLockChange() override;
    void OnShutdownCalledOff() override;
    void OnPush(int commandCode, const Json::Value& body) override;
    void OnConnectionState(KelConnection connection) override;
    void OnTransportStatus(KelTransportState state) override;
    void OnTransportError(int code) override;

private:
    void ConnectToSession();
    void LetGoOfSession();
    void ResetHandlers();  // nobody is signed in any more
    void BuildCommandTable(const CExtensionRegistry& extensions);
    void RunCommand(const JsRequestContext& context, const Json::Value& request);
    // What answers a request that everybody has forgotten.
    std::function<void()> MakeRefusal(const JsRequestContext& context);
    void RejectUnknownAction(const JsRequestContext& context);

    void ExecuteCallback(const JsRequestContext& context, Outcome outcome, const QString& json);
    void ExecuteWhereKnown(const QString& name, const QString& json, WindowId asker);
    // Each page's script is built from the JSON as that page may have it.
    void ExecuteInEachWindow(const QString& json,
                             const std::function<QString(const QString& shownJson)>& buildScript);
    void DeliverLoginCallback(const QString& name, const QString& script);
    bool CallInSource(const JsRequestContext& context, Outcome outcome, const Json::Value& value);
    void BroadcastEventName(const QString& name);
    void ApplyZoomFactor(double factor);
    // The pages send requests of their own, with a copy of the access token. It gets the new one when it is
    // the same user's.
    void SyncTokenToMain(const QString& token);
    void LogTokenSyncResult(const QString& result);

    // The commands, named like their actions.
    void login(const JsRequestContext& context, const Json::Value& request);
    void autoLogin(const JsRequestContext& context, const Json::Value& request);
    void logout(const JsRequestContext& context, const Json::Value& request);
    void getClientState(const JsRequestContext& context, const Json::Value& request);
    void getAppInfo(const JsRequestContext& context, const Json::Value& request);
    void broadcastTheme(const JsRequestContext& context, const Json::Value& request);
    void broadcastSkin(const JsRequestContext& context, const Json::Value& request);
    void broadcastPush(const JsRequestContext& context, const Json::Value& request);
    void getZoomFactor(const JsRequestContext& context, const Json::Value& request);
    void setZoomFactor(const JsRequestContext& context, const Json::Value& request);
    void hardReload(const JsRequestContext& context, const Json::Value& request);
    void getPopupContext(const JsRequestContext& context, const Json::Value& request);
    void jsLog(const JsRequestContext& context, const Json::Value& request);

    std::map<QString, Command> commandTable_;

    ServerSession& session_;
    CPopupWindowPool& popups_;
    CNotificationFrame& toast_;
    const std::unique_ptr<CSyncSeqEngine> syncEngine_;
    const std::unique_ptr<CLoginHandler> login_;
    const std::unique_ptr<COrgSyncHandler> orgSync_;
    const std::unique_ptr<CConfigHandler> config_;
    const std::unique_ptr<CPresenceMonitor> presenceMonitor_;
    const std::unique_ptr<CPresenceHandler> presence_;
    const std::unique_ptr<CChannelSyncHandler> channelSync_;
    const std::unique_ptr<CRoomHandler> rooms_;
    const std::unique_ptr<CChatHandler> chat_;
    const std::unique_ptr<CBurnHandler> burn_;
    const std::unique_ptr<CLocalRetentionHandler> retention_;
    const std::unique_ptr<CMessageHandler> notes_;
    const std::unique_ptr<CNotiHandler> notifications_;
    const std::unique_ptr<CUploadChunkStore> chunkStore_;
    const std::unique_ptr<CUploadChunkHandler> chunks_;
    const std::unique_ptr<CFileHandler> files_;
    const std::unique_ptr<CThumbnailHandler> thumbnails_;
    const std::unique_ptr<CCollectionHandler> collection_;
    const std::unique_ptr<CUrlMetaHandler> previews_;
    const std::unique_ptr<CMentionHandler> mentions_;
    const std::unique_ptr<CProjectSync> projects_;
    const std::unique_ptr<CPageApiHandler> pageApi_;
    const std::unique_ptr<CKelSendHandler> kelSend_;
    const std::unique_ptr<CUcHandler> uc_;
    const std::unique_ptr<CHttpRouteHandler> httpRoute_;
    const std::unique_ptr<CMainWindowHandler> mainWindowHandler_;
    const std::unique_ptr<CPopupHandler> popupHandler_;
    const std::unique_ptr<CAutoSyncHandler> autoSync_;
    const std::unique_ptr<CCaptureHandler> captureHandler_;
    const std::unique_ptr<CDesktopHandler> desktopHandler_;
    const std::unique_ptr<CNotificationHandler> toastHandler_;
    const std::unique_ptr<CPacketHandler> packetHandler_;
    const std::unique_ptr<CUpdateHandler> update_;
    const std::unique_ptr<CSettingsHandler> settings_;
    const std::unique_ptr<CLocalPrefsHandler> prefs_;
    std::vector<ICommandHandler*> handlers_;  // these, then the extensions'
    const std::unique_ptr<CServerPushes> pushes_;
    CReconnectScheduler reconnect_;
    QString lastTokenSyncResult_;

    PageHost* mainPage_ = nullptr;
    IMainWindow* mainWindow_ = nullptr;
    bool isShutDown_ = false;

    // Which request the end of a sign-out answers: "logout", with the callback id while its command runs.
    static inline const JsRequestContext kForcedLogout{.action = "logout"};
    JsRequestContext logoutRequest_ = kForcedLogout;

    UiAnchor anchor_;
};
