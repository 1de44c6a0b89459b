// The runner's end of the channel "scheme". It keeps a launch until the screens ask for it, attaches the
// viewer page that they name, gives that page its session, and passes the viewer's files on. UI thread.
//
// Each launch has a number, its generation: what the screens or the relay still say of an earlier one is
// dropped.
//
// After "attachViewer" (SchemeChannelHost.Viewer.cpp): the page has loaded, from the expected origin → the
// launch's nonce is exchanged for a session → the page gets the session, the file client starts → somebody
// ends it. The screens hear how it went by "onViewerEvent".
#pragma once

#include <QDir>
#include <QFileDialog>
#include <QPointer>
#include <cstdint>
#include <string>

#include "platform/Timer.h"
#include "remote/common/MethodChannel.h"
#include "remote/runner/files/ViewerFileClient.h"
#include "remote/runner/line/BackendClient.h"
#include "remote/runner/viewer/IHostCore.h"
#include "remote/runner/viewer/LaunchUrl.h"
#include "remote/runner/viewer/ViewerWebView.h"

namespace rc {

class SchemeChannelHost {
public:
    struct Parts {
        IHostCore& core;
        BackendClient& backend;  // for this object alone
        ViewerFileClient& files;
        ViewerWebView& page;
    };
    // All of it outlives this object. The screens' first question comes when the event loop runs: a launch
    // that is handed over before is there in time.
    SchemeChannelHost(const Parts& parts, MethodChannel::End& channel);
    ~SchemeChannelHost();
    SchemeChannelHost(const SchemeChannelHost&) = delete;
    SchemeChannelHost& operator=(const SchemeChannelHost&) = delete;

    // Takes a link, from the command line or from another start of the program. It ends the session that
    // runs, whichever side this is. But a link to one's own PC is dropped meanwhile, and so is one to a guest
    // without a code while this PC is shown.
    void HandleLaunch(const std::string& url);

private:
    rcjson::Object BuildLaunchPayload(const std::string& url);
    rcjson::Object BuildLaunchPayload(const LaunchRequest& launch);
    MethodAnswer HandleMethodCall(const std::string& method, const rcjson::Value& arguments);
    const char* AttachViewer(const rcjson::Value& arguments);
    void PickViewerFiles();
    void OnFileEvent(const rcjson::Value& event);

    void OnViewerPageEvent(ViewerWebView::Event event, const std::string& text, int code);
    void OnPageLoaded(const std::string& address);
    void OnViewerExchangeResult(const ExchangeResult& result);
    void OnLaunchInjected(const ExchangeResult& session);
    void SendGuestInfo(const std::string& reply);
    void EndViewer(const std::string& result, rcjson::Object event = {});
    void CloseViewer();

    const Parts parts_;
    MethodChannel::End& channel_;

    bool appAttached_ = false;  // the screens have asked for their first launch
    rcjson::Value storedLaunch_;
    int32_t generation_ = 0;

    std::string pendingViewerNonce_;  // a secret, until the page has loaded
    std::string expectedOrigin_;
    std::string beBaseUrl_;
    // The relay has ended the session, and the page hasn't said who wanted it.
    Timer silentEnd_{[this] { OnViewerPageEvent(ViewerWebView::Event::SessionEnded, "peerEnded", 0); }};
    QPointer<QFileDialog> fileDialog_;
    QString fileFolder_ = QDir::homePath();  // where the user was in the last one
};

}  // namespace rc
