#include "remote/app/own_device/OwnDeviceServices.h"

#include <QFile>

#include "tests/remote/app/own_device/StandbyFixture.h"

namespace {

class OwnDeviceServicesTest : public StandbyFixture {
protected:
    bool WantsStandby() {
        std::optional<bool> answer;
        services_.WantsStandby([&](bool wants) { answer = wants; });
        Settle();
        EXPECT_TRUE(answer);
        return answer.value_or(false);
    }

    const QString folder_ = rc::OwnDeviceStore::GetDefaultFolder();
};

TEST_F(OwnDeviceServicesTest, WantStandbyWithALoginOrACodeInAFile) {
    EXPECT_FALSE(WantsStandby());
    StoreLogin();
    EXPECT_TRUE(WantsStandby());
    desktop_.login.reset();
    EXPECT_FALSE(WantsStandby());
    ReplaceFile(folder_ + "/own_device_pair.json", "{}");
    EXPECT_TRUE(WantsStandby());
}

// Nobody is asked to open it before there is a window.
TEST_F(OwnDeviceServicesTest, GoByTheLastLoginsServerWhileTheKeyringIsLocked) {
    desktop_.isLocked = true;
    EXPECT_FALSE(WantsStandby());
    EXPECT_FALSE(QFile::exists(folder_ + "/own_device.json"));
    Await(services_.store.SaveProfile({.deviceId = rc::OwnDeviceProfile::NewDeviceId(), .server = kServer}));
    EXPECT_TRUE(WantsStandby());
    EXPECT_TRUE(desktop_.isLocked);
}

}  // namespace
