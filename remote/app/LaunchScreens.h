// What the program shows when no session is under way: nothing yet, the choice of what to do, or why a link
// can't be followed. UI thread.
#pragma once

#include <QWidget>
#include <functional>

#include "remote/app/core/LaunchSignal.h"

namespace rc {

class LaunchChooserScreen : public QWidget {
public:
    LaunchChooserScreen(std::function<void()> onOwnDevice, std::function<void()> onGuest);
};

class LaunchErrorScreen : public QWidget {
public:
    explicit LaunchErrorScreen(LaunchError error);
};

}  // namespace rc
