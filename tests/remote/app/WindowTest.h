// A window with the program's screens in it, whose texts and buttons a test finds as people do, and the
// runner in the test's hands.
#pragma once

#include <QAbstractButton>
#include <QLabel>
#include <algorithm>

#include "tests/remote/app/FakeRunner.h"

class WindowTest : public testing::Test {
protected:
    virtual const QWidget& GetWindow() const = 0;

    bool Shows(const QString& text) const {
        return std::ranges::any_of(GetWindow().findChildren<QLabel*>(), [&](const QLabel* label) {
            return label->isVisible() && label->text().contains(text);
        });
    }
    // By its text, its accessible name or its object name.
    QAbstractButton* FindButton(const QString& name) const {
        for (auto* button : GetWindow().findChildren<QAbstractButton*>()) {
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
};
