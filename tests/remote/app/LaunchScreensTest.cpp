#include "remote/app/LaunchScreens.h"

#include "tests/remote/app/ScreenTest.h"

using LaunchScreensTest = ScreenTest;

TEST_F(LaunchScreensTest, OfferWhatTheProgramCanDo) {
    int ownDevices = 0, guests = 0;
    Show(new rc::LaunchChooserScreen([&] { ++ownDevices; }, [&] { ++guests; }), kGuestWindow);
    SavePicture(stage_, "chooser");
    Click("choose-own-device");
    EXPECT_EQ(ownDevices, 1);
    Click("choose-guest");
    EXPECT_EQ(guests, 1);
}

TEST_F(LaunchScreensTest, SayWhyALinkCantBeFollowed) {
    for (const auto& [error, title, name] :
         {std::tuple(rc::LaunchError::InvalidScheme, "잘못된 호출", "invalid-scheme"),
          {rc::LaunchError::MissingNonce, "접속 티켓 없음", "missing-nonce"},
          {rc::LaunchError::InvalidServer, "잘못된 서버 주소", "invalid-server"},
          {rc::LaunchError::UntrustedServer, "확인되지 않은 서버", "untrusted-server"},
          {rc::LaunchError::TrustUnavailable, "서버 확인 실패", "trust-unavailable"}}) {
        Show(new rc::LaunchErrorScreen(error), kViewerWindow);
        EXPECT_TRUE(Shows(title));
        SavePicture(stage_, QString("error-%1").arg(name));
    }
}
