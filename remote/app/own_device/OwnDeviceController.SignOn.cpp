#include "remote/app/own_device/OwnDeviceController.h"
#include "remote/app/own_device/SsoLogin.h"

namespace rc {

void OwnDeviceController::SignIn() {
    SayNotBuilt("signIn");
}

void OwnDeviceController::CancelSignIn() {
    if (signOn_) signOn_->Cancel();
}

}  // namespace rc
