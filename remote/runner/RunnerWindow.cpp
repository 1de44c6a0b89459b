#include "remote/runner/RunnerWindow.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QVBoxLayout>

#include "platform/Keyring.h"
#include "remote/app/RootView.h"
#include "remote/runner/OwnDeviceChannel.h"
#include "remote/runner/TrayController.h"

namespace rc {

struct RunnerWindow::Hosts {
    Hosts(RunnerWindow& window, SingleInstanceOwner& owner)
        : ownDevice(window.channels_.ownDevice.GetRunnerEnd(), GetDesktopKeyring(), owner),
          tray(window.channels_.tray.GetRunnerEnd(), window) {}

    OwnDeviceChannel ownDevice;
    TrayController tray;
};

RunnerWindow::RunnerWindow(SingleInstanceOwner& owner, const std::string& server)
    : hosts_(std::make_unique<Hosts>(*this, owner)),
      screens_(std::make_unique<RootView>(channels_, server, [this] { show(); })) {
    setWindowTitle("QZ Remote");
    resize(1280, 720);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(screens_.get());
}

RunnerWindow::~RunnerWindow() = default;

void RunnerWindow::HandleLaunch(const std::string&) {}

void RunnerWindow::ComeToFront() {
    hosts_->tray.OpenWindow();
}

// Here the screens may come to hide the window in the tray instead.
void RunnerWindow::closeEvent(QCloseEvent* event) {
    event->accept();
    QCoreApplication::quit();
}

}  // namespace rc
