// What the program is doing, and so what its one window shows: takes the launches, puts the right screen into
// the window, and gives that its title and its room. It also decides what the tray says, and when the program
// closes by itself. It knows the runner by the method channels only. UI thread.
#pragma once

#include <QObject>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>

#include "platform/KeepAwake.h"
#include "platform/Timer.h"
#include "remote/app/GuestScreen.h"
#include "remote/app/HastyPresses.h"
#include "remote/app/ShareSourcePickerScreen.h"
#include "remote/app/Stage.h"
#include "remote/app/TrayStates.h"
#include "remote/app/WindowPlacement.h"
#include "remote/app/core/RemoteCore.h"
#include "remote/app/core/SchemeChannel.h"
#include "remote/app/core/ShareSourceChannel.h"
#include "remote/app/own_device/IOwnDeviceController.h"
#include "remote/common/MethodChannel.h"

namespace rc {

// How the program stands by for the user's own other devices.
struct OwnDeviceParts {
    std::function<std::unique_ptr<IOwnDeviceController>(RemoteCore& core)> makeController;

    // Whether a start without a link is to do so at once. The answer may take a while.
    std::function<void(std::function<void(bool wants)> onAnswer)> wantsStandby;

    // Nobody has asked for the window: without anything to stand by for, the program ends.
    bool startsInTray = false;
};

class RootView : public QObject {
public:
    // Channels and window outlive it. The server is the organisation's own, "https://host:443"; empty when it
    // has set none.
    //
    // It shows the window as soon as there is something to see. That waits for the viewer page, if there is
    // one: the web engine holds everything up while it is loaded, and a window that is there already would be
    // made anew.
    RootView(MethodChannels& channels, QWidget& window, std::string builtInServer,
             OwnDeviceParts ownDeviceParts);

    // The program ends: window and icon go at once, and no session goes on unseen. The call comes when
    // nothing is under way any more that the next start would miss, 8 seconds later at most.
    void End(std::function<void()> onEnded);

protected:
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    // ---- Launches

    void Route(const LaunchSignal& launch);
    void Follow(const LaunchModeSignal& launch);
    bool AdmitServer(const std::string& address);  // else there is a page that says why not

    // ---- Screens

    void OpenHome();  // without a link
    void ShowChooser();
    void AskForHelp();
    void ShowGuest(GuestStart start);
    void ShowViewer(int64_t generation);
    void ShowError(QWidget* page);
    void Show(TrayMode mode, QWidget* screen, const QString& title, WindowMode windowMode);
    void ShowWindowOnce();

    // ---- The card

    void FitCard();
    QSize GetCardFloor() const;
    void OnCardHeight(int height);

    // ---- This PC being shown

    void ShowPicker(ShareSourcePickerScreen::Round round);
    void OnSourceConfirmed();
    void OnPickerCancelled(ShareSourcePickerScreen::Round round);
    void ShowHostCard();
    void OnCoreState();

    // ---- The user's own other devices

    void StandBy();  // or say why this PC can't
    void ShowStandby();
    QWidget* MakeStandbyScreen();
    void LeaveStandby();
    void RefusePairing();
    void OnOwnDeviceState();

    // ---- Tray and end

    void SyncTray();
    void OnTrayAction(const std::string& action);
    bool StandsBy() const;
    void HideInTray();
    void Rest();
    void ScheduleClose(const QString& detail);
    void CloseApp();

    QWidget& window_;
    const std::string builtInServer_;
    const OwnDeviceParts ownDeviceParts_;

    RemoteCore core_;
    SchemeChannel scheme_;
    ShareSourceChannel sources_;
    TrayChannel tray_;
    std::unique_ptr<IOwnDeviceController> ownDevice_;           // while it stands by
    std::list<std::unique_ptr<IOwnDeviceController>> leaving_;  // that still finish their work
    std::function<void()> onEnded_;

    TrayMode mode_ = TrayMode::None;
    RemoteServer server_;  // of the present launch
    std::optional<KeepAwake> keepAwake_;
    Timer closeTimer_{[this] { CloseApp(); }};
    Timer restTimer_{[this] { Rest(); }};
    bool isResting_ = false;  // in the tray, without the screen

    WindowPlacement placement_;
    std::optional<HastyPresses> hastyPresses_;
    bool hasShownWindow_ = false;
    bool hasCard_ = false;
    int cardHeight_ = 0;  // of its content; 0 until that is known

    Stage stage_;  // the screens end first
    UiAnchor anchor_;
};

}  // namespace rc
