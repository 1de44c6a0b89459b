// How this PC stands by for its user's other devices, once he has signed it in: its name, whether it waits,
// and the few things to set. UI thread.
#pragma once

#include <QLabel>
#include <QPushButton>

#include "platform/Timer.h"
#include "platform/UiThread.h"
#include "remote/app/core/RemoteCore.h"
#include "remote/app/own_device/IOwnDeviceController.h"

namespace rc {

class CutText;
class IconView;
class Switch;

class OwnDeviceStandby : public QWidget {
public:
    // Both outlive it.
    OwnDeviceStandby(RemoteCore& core, IOwnDeviceController& controller);

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    QWidget* MakeCard();
    void ShowState();
    void ShowAutoStart();
    void Rename();
    void CheckPermissions();

    RemoteCore& core_;
    IOwnDeviceController& controller_;

    CutText* name_;
    IconView* icon_;
    QLabel* status_;
    QLabel* message_;
    QPushButton* retry_;
    QLabel* account_;

    HostPermissions permissions_;
    QWidget* noticePlace_;
    QWidget* notice_ = nullptr;  // of what is missing
    Timer permissionTimer_{[this] { CheckPermissions(); }};

    QWidget* autoStartPlace_;
    QWidget* autoStart_ = nullptr;
    UiAnchor anchor_;
};

}  // namespace rc
