// The program's one window. It holds the screens, and everything that they reach over the method channels.
// UI thread.
#pragma once

#include <QWidget>
#include <memory>

#include "remote/common/MethodChannel.h"

namespace rc {

class RunnerWindow : public QWidget {
public:
    RunnerWindow();
    ~RunnerWindow() override;

    MethodChannels& GetChannels() { return channels_; }

private:
    MethodChannels channels_;
};

}  // namespace rc
