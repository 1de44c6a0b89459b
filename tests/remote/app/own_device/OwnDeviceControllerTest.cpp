#include "remote/app/own_device/OwnDeviceController.h"

#include "tests/remote/app/own_device/StandbyFixture.h"

using rc::OwnDevicePhase;
using namespace std::chrono_literals;

namespace {

class OwnDeviceControllerTest : public StandbyFixture {
protected:
    void Start() {
        controller_.emplace(services_, core_);
        controller_->Start();
        Settle();
    }
    OwnDevicePhase GetPhase() const { return controller_->state.Get().phase; }

    std::optional<rc::OwnDeviceController> controller_;
};

TEST_F(OwnDeviceControllerTest, AsksForALoginWhenThereIsNone) {
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
    EXPECT_EQ(controller_->GetDeviceName(), "office.example");
    EXPECT_EQ(controller_->GetServerOrigin(), kServer);
}

TEST_F(OwnDeviceControllerTest, LeavesStandingByToTheWindowThatDoesSo) {
    rc::OwnDeviceStore otherProcess(services_.native);
    const std::unique_ptr<rc::WaitLock> lock = Await(otherProcess.AcquireWaitLock());
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Elsewhere);
}

// Wherever it waits, nothing of it may run afterwards.
TEST_F(OwnDeviceControllerTest, CanBeDestroyedAtAnyMoment) {
    for (int step = 0; step < 100; ++step) {
        rc::OwnDeviceController controller(services_, core_);
        controller.Start();
        for (int turn = 0; turn < step % 20; ++turn) QCoreApplication::processEvents();
    }
    Settle();
}

}  // namespace
