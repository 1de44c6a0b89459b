#include "remote/runner/RunnerWindow.h"

#include <QCloseEvent>
#include <QCoreApplication>

#include "platform/Clipboard.h"
#include "platform/ExitSignals.h"
#include "platform/Keyring.h"
#include "platform/KeyringWindow.h"
#include "remote/app/RootView.h"
#include "remote/app/own_device/OwnDeviceController.h"
#include "remote/app/publisher/WebRtcPublisherHost.h"
#include "remote/runner/NewerVersion.h"
#include "remote/runner/OwnDeviceChannel.h"
#include "remote/runner/TrayController.h"
#include "remote/runner/host/CoreChannelHost.h"
#include "remote/runner/host/WebRtcPublisherBridge.h"
#include "remote/runner/line/TlsRelayChannel.h"
#include "remote/runner/viewer/SchemeChannelHost.h"
#include "remote/runner/viewer/WebModule.h"

namespace rc {

namespace {

std::unique_ptr<RelayChannel> MakeRelayChannel() {
    return std::make_unique<TlsRelayChannel>();
}

OwnDeviceParts MakeOwnDeviceParts(OwnDeviceServices& services) {
    return {
        .makeController =
            [&services](RemoteCore& core) { return std::make_unique<OwnDeviceController>(services, core); },
        .wantsStandby = std::bind_front(&OwnDeviceServices::WantsStandby, &services),
        .startsInTray = GetFirstWindow() == FirstWindow::InTray};
}

}  // namespace

// The runner's end of each channel, with what it works with.
struct RunnerWindow::Hosts {
    Hosts(RunnerWindow& window, SingleInstanceOwner& owner)
        : ownDevice(window.channels_.ownDevice.GetRunnerEnd(),
                    {.asking = GetDesktopKeyring(), .refusing = GetDesktopKeyring(WhenLocked::Refuse)}, owner,
                    [&window] { return window.GiveWayToNewerVersion(); }),
          tray(window.channels_.tray.GetRunnerEnd(), window),
          publisher(window.channels_.webrtc.GetRunnerEnd()),
          coreChannel(core, window.channels_.core.GetRunnerEnd()),
          scheme({.core = core, .backend = backend, .files = files, .page = page},
                 window.channels_.scheme.GetRunnerEnd()) {
        page.SetParentWindow(&window);
    }

    OwnDeviceChannel ownDevice;
    TrayController tray;

    WebRtcPublisherBridge publisher;
    RemoteHostCore core{
        {.makeChannel = MakeRelayChannel, .clipboard = GetDesktopClipboard(), .publisher = &publisher}};
    CoreChannelHost coreChannel;

    BackendClient backend;
    ViewerFileClient files{MakeRelayChannel, GetDesktopClipboard()};
    WebModule web;
    ViewerWebView page{[this] { return web.CreatePage(); }};
    SchemeChannelHost scheme;
};

RunnerWindow::RunnerWindow(SingleInstanceOwner& owner, const std::string& server)
    : owner_(owner),
      hosts_(std::make_unique<Hosts>(*this, owner)),
      ownDevice_(std::make_unique<OwnDeviceServices>(channels_.ownDevice.GetAppEnd(), server)),
      screens_(std::make_unique<RootView>(channels_, *this, server, MakeOwnDeviceParts(*ownDevice_))),
      publisher_(std::make_unique<WebRtcPublisherHost>(channels_.webrtc.GetAppEnd(),
                                                       [this] { return hosts_->web.CreatePage(); })) {
    publisher_->Attach();
    QCoreApplication::instance()->installEventFilter(this);
}

RunnerWindow::~RunnerWindow() = default;

void RunnerWindow::HandleLaunch(const std::string& url) {
    hosts_->scheme.HandleLaunch(url);
}

void RunnerWindow::ComeToFront() {
    hosts_->tray.OpenWindow();
}

void RunnerWindow::showEvent(QShowEvent*) {
    ShowKeyringQuestionsAbove(winId());
}

// Unless the screens have hidden the window in the tray instead.
void RunnerWindow::closeEvent(QCloseEvent* event) {
    event->accept();
    End();
}

// Qt would ask the window to close, which then hides in the tray.
bool RunnerWindow::eventFilter(QObject*, QEvent* event) {
    if (event->type() != QEvent::Quit) return false;
    End();
    return true;
}

void RunnerWindow::End() {
    constexpr std::chrono::seconds kPatience(9);  // the screens take 8 at most, and a new start waits 10
    owner_.StopListening();
    EndWithin(kPatience);
    screens_->End([] { QCoreApplication::exit(); });
}

bool RunnerWindow::GiveWayToNewerVersion() {
    // Whoever is looking at it finds it again.
    if (!StartNewerVersion(owner_, isActiveWindow() ? FirstWindow::Shown : FirstWindow::InTray)) return false;
    End();
    return true;
}

}  // namespace rc
