// Another PC in this window: a band at the top for its files and its guest, below it the page that the runner
// shows, or in their place why there is nothing to see. UI thread.
#pragma once

#include <QWidget>
#include <functional>

#include "remote/app/core/SchemeChannel.h"

namespace rc {

class ViewerScreen : public QWidget {
public:
    struct Actions {
        std::function<void()> onAttached;  // once: until then the window had better stay hidden
        std::function<void(const QString& detail)> onEnded;
        std::function<void()> onClose;
    };
    ViewerScreen(SchemeChannel& scheme, int64_t gen, RemoteServer server, Actions actions);  // outlives it
};

}  // namespace rc
