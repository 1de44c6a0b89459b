// The main window's page: it shows the web front end. It owns the bridge through which the page works, and
// all that a session with the organisation's servers needs. Owned by the frame. UI thread.
//
// The page also draws the window's caption: what it tells of the mouse there is in
// CMorvaneTalkView.Caption.cpp.
#pragma once

#include <functional>
#include <memory>

#include "messenger/bridge/CWebView2Bridge.h"
#include "messenger/channels/ChannelCache.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/net/HttpClient.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/NetworkManager.h"
#include "messenger/net/RequestRouter.h"
#include "messenger/windows/PagePolicies.h"
#include "platform/net/HttpPool.h"
#include "platform/net/NetworkThread.h"
#include "platform/web/PageHost.h"

class CMainFrame;

class CMorvaneTalkView {
public:
    // Begins to load the front end. `onFirstLoad` is called once, when that has come to an end, good or bad.
    CMorvaneTalkView(std::unique_ptr<PageHost> page, CMainFrame& frame, CredentialStore& credentials,
                     std::function<void()> onFirstLoad);
    ~CMorvaneTalkView();

    QWidget* GetWidget() { return page_->GetWidget(); }
    CWebView2Bridge& GetBridge() { return bridge_; }
    KelClient& GetKelClient() { return kelClient_; }

    // See IMainWindow.
    bool IsIndexUrlChanged() const;
    bool NavigateToIndexIfChanged();
    void SetCaptionHeight(int height);
    void OnPageMouseMove(int x, int y);
    void OnPageMouseDown(int x, int y);
    void ToggleMaximizeFromPage(int y);

private:
    void WireSession();
    void AddDocumentScripts();
    void OnNavigationCompleted();

    bool IsInCaption(int y) const { return y < captionHeight_; }
    Qt::Edges HitTestPagePoint(int x, int y) const;

    CMainFrame& frame_;
    int captionHeight_ = 30;
    Qt::Edges hitEdges_;  // under the mouse, as the page knows

    ProcessFailedPolicyState processFailure_;
    std::unique_ptr<PageHost> page_;
    QString appPageUrl_;  // of the front end, as last loaded

    NetworkThread network_;
    HttpPool httpPool_;
    NetworkManager transport_{network_};
    KelClient kelClient_{transport_};
    CHttpClient httpClient_{[this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
        httpPool_.Send(std::move(request), std::move(onAnswer));
    }};
    CRequestRouter router_{kelClient_, httpClient_};
    CUserDirectory userDirectory_;
    CChannelCache channelCache_;
    CWebView2Bridge bridge_;

    std::function<void()> onFirstLoad_;
};
