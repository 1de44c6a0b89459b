#include "remote/app/own_device/OwnDeviceController.h"

namespace rc {

void OwnDeviceController::RequestRegister(Resume resume) {
    registered_ = false;
    ++registerGeneration_;
    if (resume == Resume::Yes) resumeNext_ = true;
}

void OwnDeviceController::RunLoop() {
    SayNotBuilt("loop");
}

void OwnDeviceController::WakeUp() {
    if (pause_) pause_->Fire();
}

}  // namespace rc
