// The ways in which a user makes this PC one of his own devices: by the browser, by his phone's camera, by a
// code of the messenger. What he has typed stays until it has served. UI thread.
#pragma once

#include <QLabel>
#include <QLineEdit>
#include <functional>

#include "platform/UiThread.h"
#include "remote/app/own_device/IOwnDeviceController.h"

namespace rc {

class OwnDeviceSignIn : public QWidget {
public:
    // The controller outlives it.
    OwnDeviceSignIn(IOwnDeviceController& controller, std::function<void()> onBackToGuest);

private:
    QWidget* MakeCodeRow();
    void ShowState();
    void ShowQr();
    QWidget* MakeQr();
    void SubmitCode();

    IOwnDeviceController& controller_;
    QLabel* server_;
    QLabel* error_;
    QWidget* qrPlace_;
    std::optional<QrPairView> qrView_;  // that qr_ shows
    QWidget* qr_ = nullptr;
    QLineEdit* code_;
    UiAnchor anchor_;
};

}  // namespace rc
