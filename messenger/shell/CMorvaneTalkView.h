// The main window's page: it shows the web front end and owns the bridge through which the page works. Owned
// by the frame. UI thread.
#pragma once

#include <functional>
#include <memory>

#include "messenger/bridge/CWebView2Bridge.h"
#include "messenger/windows/PagePolicies.h"
#include "platform/web/PageHost.h"

class CMorvaneTalkView {
public:
    // Begins to load the front end. `onFirstLoad` is called once, when that has come to an end, good or bad.
    CMorvaneTalkView(std::unique_ptr<PageHost> page, IMainWindow& frame, std::function<void()> onFirstLoad);
    ~CMorvaneTalkView();

    QWidget* GetWidget() { return page_->GetWidget(); }
    CWebView2Bridge& GetBridge() { return bridge_; }

private:
    void AddDocumentScripts();
    void OnNavigationCompleted();

    ProcessFailedPolicyState processFailure_;
    std::unique_ptr<PageHost> page_;
    CWebView2Bridge bridge_;
    std::function<void()> onFirstLoad_;
};
