// Whether the desktop wants dark applications, as its settings portal says; false when nobody answers.
#pragma once

#include <QObject>
#include <QThreadPool>
#include <functional>

#include "platform/UiThread.h"

// Any thread; waits a moment for the answer.
bool IsSystemDarkTheme();

// Tells it soon, and again whenever the user has changed it. UI thread, which waits for nobody.
class DesktopThemeWatch : public QObject {
    Q_OBJECT
public:
    explicit DesktopThemeWatch(std::function<void(bool isDark)> onTheme);

private:
    Q_SLOT void Ask();

    const std::function<void(bool)> onTheme_;
    QThreadPool worker_;
    UiAnchor anchor_;
};
