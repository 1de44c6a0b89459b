// What the user sees of the remote-control program: for now one plain view. It takes the launch, attaches the
// viewer page, and shows how the session and its files stand. It knows the runner by the method channels
// only. UI thread.
#pragma once

#include <QLabel>
#include <QWidget>

#include "remote/common/MethodChannel.h"

namespace rc {

class RootView : public QWidget {
public:
    // The channels outlive it.
    explicit RootView(MethodChannels& channels);

private:
    void OnLaunch(const rcjson::Value& launch);

    MethodChannels& channels_;
    QLabel* state_;
};

}  // namespace rc
