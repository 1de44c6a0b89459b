#include "remote/app/RootView.h"

#include <QAbstractButton>
#include <QApplication>
#include <QLabel>
#include <QWindow>
#include <algorithm>

#include "remote/app/GuestScreen.h"
#include "remote/app/HostScreen.h"
#include "remote/app/LaunchScreens.h"
#include "remote/app/ViewerScreen.h"
#include "tests/remote/app/FakeOwnDeviceController.h"
#include "tests/remote/app/FakeRunner.h"

using rcjson::Object;

namespace {

constexpr char kServer[] = "https://talk.example:443";

class RootViewTest : public testing::Test {
protected:
    void Open(rcjson::Value launch = {}, rc::OwnDeviceParts ownDevice = {}) {
        runner_.answers["getInitialLaunch"] = rc::MethodAnswer::Success(std::move(launch));
        root_ = std::make_unique<rc::RootView>(runner_.channels, window_, kServer, std::move(ownDevice));
        ASSERT_TRUE(WaitUntil([&] { return window_.windowTitle().startsWith("QZ Remote"); }));
    }

    template <typename Screen>
    Screen* Find() const {
        for (QWidget* widget : window_.findChildren<QWidget*>()) {
            auto* screen = dynamic_cast<Screen*>(widget);
            if (screen && !screen->isHidden()) return screen;
        }
        return nullptr;
    }
    bool Shows(const QString& text) const {
        return std::ranges::any_of(window_.findChildren<QLabel*>(), [&](const QLabel* label) {
            return label->isVisible() && label->text().contains(text);
        });
    }
    bool IsAbove() const { return window_.windowHandle()->flags().testFlag(Qt::WindowStaysOnTopHint); }

    FakeRunner runner_;
    QWidget window_;
    std::unique_ptr<rc::RootView> root_;
};

}  // namespace

TEST_F(RootViewTest, OpensOnTheChoiceOfWhatToDo) {
    Open();
    EXPECT_TRUE(Find<rc::LaunchChooserScreen>());
    EXPECT_TRUE(window_.isVisible());
}
