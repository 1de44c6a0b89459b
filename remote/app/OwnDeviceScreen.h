// This PC as one of its user's own devices: where he signs it in, sees whether it waits for the others, and
// sets how it does so. It draws what the controller tells, and decides nothing itself. UI thread.
#pragma once

#include <QDialog>
#include <QLabel>
#include <QPointer>
#include <functional>
#include <optional>

#include "remote/app/core/RemoteCore.h"
#include "remote/app/own_device/IOwnDeviceController.h"

namespace rc {

class OwnDeviceSignIn;

// In place of all that, on a desktop that ends every session when its screen is locked, and asks its user
// before it begins one: nobody could reach this PC from afar.
QWidget* MakeOwnDeviceRefusal(std::function<void()> onBackToGuest);

class OwnDeviceScreen : public QWidget {
public:
    // Core and controller outlive it. The callback leads back to the support by somebody else; it is offered
    // while nobody is signed in.
    OwnDeviceScreen(RemoteCore& core, IOwnDeviceController& controller, std::function<void()> onBackToGuest);

private:
    // One for each of them, but for the many phases of a PC that is signed in.
    enum class View { Loading, SignIn, Browser, Pairing, Elsewhere, Standby };
    struct Page {
        View view;
        QString message{};  // that stands on it

        bool operator==(const Page&) const = default;
    };
    Page ChoosePage() const;
    QWidget* MakePage(const Page& page);

    void ShowState();
    void ShowQuestion();

    RemoteCore& core_;
    IOwnDeviceController& controller_;
    const std::function<void()> onBackToGuest_;

    QLabel* title_;
    OwnDeviceSignIn* signIn_;
    QWidget* place_;              // of the page
    std::optional<Page> page_{};  // that pageView_ shows
    QWidget* pageView_ = nullptr;
    QPointer<QDialog> question_;
};

}  // namespace rc
