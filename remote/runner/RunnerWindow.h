// The program's one window. It holds the screens, and everything that they reach over the method channels.
// The screens show it when there is something to see.
//
// Whoever calls QCoreApplication::quit() begins the program's end, as closing the window does: nothing is to
// be seen any more, and what the next start would miss comes to its own end first. UI thread.
#pragma once

#include <QWidget>
#include <memory>
#include <string>

#include "remote/common/MethodChannel.h"

namespace rc {

class OwnDeviceServices;
class RootView;
class SingleInstanceOwner;
class WebRtcPublisherHost;

class RunnerWindow : public QWidget {
public:
    // The owner outlives it. The server is the organisation's, "https://host:443"; empty without one.
    RunnerWindow(SingleInstanceOwner& owner, const std::string& server);
    ~RunnerWindow() override;

    // Takes a link, from the command line or from another start of the program.
    void HandleLaunch(const std::string& url);

    // Another start of the program wants this one.
    void ComeToFront();

protected:
    void showEvent(QShowEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    void End();
    bool GiveWayToNewerVersion();  // false when it can't be started

    struct Hosts;

    SingleInstanceOwner& owner_;
    MethodChannels channels_;
    std::unique_ptr<Hosts> hosts_;
    std::unique_ptr<OwnDeviceServices> ownDevice_;
    std::unique_ptr<RootView> screens_;
    std::unique_ptr<WebRtcPublisherHost> publisher_;
};

}  // namespace rc
