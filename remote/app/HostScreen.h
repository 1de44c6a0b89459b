// The small card that stands in the corner while this PC is shown: who sees it, and the way to stop that. Its
// window can be dragged by it. UI thread.
#pragma once

#include <QWidget>
#include <functional>
#include <optional>

#include "remote/app/core/RemoteCore.h"

namespace rc {

class HostScreen : public QWidget {
public:
    struct Actions {
        std::function<void()> onClose;
        std::function<void(int height)> onContentHeight;  // when it has changed
        std::function<void()> onChangeSource{};           // without it, there is nothing to change
    };
    // The core outlives it. When the user's own other device sees this PC, its name comes along; it may be
    // empty.
    HostScreen(RemoteCore& core, Actions actions, std::optional<QString> ownDevice = {});

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    void TellHeight();

    const std::function<void(int height)> onContentHeight_;
    int height_ = 0;                    // that was told last
    std::optional<QPointF> pressedAt_;  // until it is dragged, or let go of
};

}  // namespace rc
