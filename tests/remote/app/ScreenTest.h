// One screen in a window of its own, with the runner in the test's hands.
#pragma once

#include <QAbstractButton>
#include <QLabel>
#include <algorithm>

#include "remote/app/Stage.h"
#include "remote/app/core/RemoteCore.h"
#include "remote/app/core/SchemeChannel.h"
#include "remote/app/core/ShareSourceChannel.h"
#include "tests/remote/app/FakeRunner.h"
#include "tests/remote/app/Pictures.h"

class ScreenTest : public testing::Test {
protected:
    static constexpr QSize kGuestWindow{560, 620};
    static constexpr QSize kViewerWindow{1280, 720};
    static constexpr QSize kPickerWindow{820, 700};

    void Show(QWidget* screen, QSize size) {
        stage_.resize(size);
        stage_.Show(screen);
        stage_.show();
    }

    bool Shows(const QString& text) const {
        return std::ranges::any_of(stage_.findChildren<QLabel*>(), [&](const QLabel* label) {
            return label->isVisible() && label->text().contains(text);
        });
    }
    // By its text, its accessible name or its object name.
    QAbstractButton* FindButton(const QString& name) const {
        for (auto* button : stage_.findChildren<QAbstractButton*>()) {
            const bool isMeant =
                button->text() == name || button->accessibleName() == name || button->objectName() == name;
            if (isMeant && button->isVisible()) return button;
        }
        return nullptr;
    }
    void Click(const QString& button) {
        ASSERT_TRUE(WaitUntil([&] { return FindButton(button); })) << button.toStdString();
        FindButton(button)->click();
    }

    FakeRunner runner_;
    rc::RemoteCore core_{runner_.channels.core.GetAppEnd()};
    rc::SchemeChannel scheme_{runner_.channels.scheme.GetAppEnd()};
    rc::ShareSourceChannel sources_{runner_.channels.core.GetAppEnd()};
    rc::Stage stage_;
};
