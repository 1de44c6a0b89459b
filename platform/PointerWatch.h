// Where the mouse is, and the window that it drags. During a drag the desktop has the mouse: the program gets
// no mouse events, and some desktops don't even tell it where its window is by now. So the X server itself is
// asked. Places are Qt's, on all screens together. UI thread.
#pragma once

#include <QPoint>
#include <QPointer>
#include <QRect>
#include <QWindow>
#include <functional>

#include "platform/Timer.h"

struct PointerState {
    QPoint position = {};
    bool isPressed = false;  // the left button
};

// As it is now. What the last event said may be over.
PointerState GetPointer();

// Puts the window where this point of it lies under the mouse.
void MoveToPointer(QWindow& window, QPoint grabbedAt);

// Follows one drag, every 10 ms.
class PointerWatch {
public:
    struct Step {
        QPoint pointer;
        QRect window;
        bool operator==(const Step&) const = default;
    };

    // `onStep` is called whenever the mouse or the window has moved; `onEnd` once, when the button has been
    // released and the window stands still.
    PointerWatch(std::function<void(const Step&)> onStep, std::function<void()> onEnd)
        : onStep_(std::move(onStep)), onEnd_(std::move(onEnd)) {}

    void Start(QWindow& window);
    void Stop();  // without a last word
    bool IsActive() const { return timer_.IsActive(); }

private:
    void Look();

    const std::function<void(const Step&)> onStep_;
    const std::function<void()> onEnd_;
    QPointer<QWindow> window_;
    Step last_;
    bool isReleased_ = false;
    Timer timer_{[this] { Look(); }};
};

// While one exists, it is the mouse. For tests, which also move the dragged window: no desktop does.
class ManualPointer {
public:
    ManualPointer();
    ~ManualPointer();
    ManualPointer(const ManualPointer&) = delete;
    ManualPointer& operator=(const ManualPointer&) = delete;

    PointerState state;
};
