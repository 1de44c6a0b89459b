#include "messenger/bridge/CWebView2Bridge.h"

#include "messenger/common/ProcessState.h"

CWebView2Bridge::CWebView2Bridge(const CExtensionRegistry& extensions) : handlers_(extensions.GetHandlers()) {
    for (ICommandHandler* handler : handlers_) handler->SetBridge(this);
    BuildCommandTable(extensions);
}

CWebView2Bridge::~CWebView2Bridge() {
    Shutdown();
}

void CWebView2Bridge::Attach(PageHost& mainPage, IMainWindow& mainWindow) {
    mainPage_ = &mainPage;
    mainWindow_ = &mainWindow;
    mainPage.SetMessageHandler([this](const QString& text) { DispatchMessage(text); });
}

void CWebView2Bridge::OnAppExit() {
    GetAppExitingFlag() = true;
}

void CWebView2Bridge::Shutdown() {
    if (isShutDown_) return;
    isShutDown_ = true;
    if (mainPage_) mainPage_->SetMessageHandler({});
    mainPage_ = nullptr;
    mainWindow_ = nullptr;
    for (ICommandHandler* handler : handlers_) handler->Reset();
}
