#include "remote/app/own_device/OwnDeviceController.h"

namespace rc {

void OwnDeviceController::RedeemPairCode(const std::string&, std::function<void(bool)> onAnswer) {
    SayNotBuilt("redeemPairCode");
    onAnswer(false);
}

void OwnDeviceController::StartQrPair() {
    SayNotBuilt("startQrPair");
}

void OwnDeviceController::CancelQrPair() {
    ++qrGeneration_;
    qrView.Set({});
}

void OwnDeviceController::StandbyFromMessenger(const std::string&, const std::string&) {
    SayNotBuilt("standbyFromMessenger");
}

void OwnDeviceController::AnswerPairQuestion(PairAnswer) {}

void OwnDeviceController::EnsurePairPoll() {}

void OwnDeviceController::CheckPairRequest() {}

}  // namespace rc
