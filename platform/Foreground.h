// The place in front of all other windows. Desktops keep it for programs that the user is working with; these
// are the cases in which the user has just asked for the window elsewhere: in the tray, or by starting the
// program again. UI thread.
#pragma once

#include <QAbstractNativeEventFilter>
#include <cstdint>

class QWindow;

// Brings a shown window to the front, and gives the keyboard to it or to the question that it waits for.
void SetForegroundWindow(QWindow& window);

// The keyboard in a window that the desktop doesn't manage. The desktop goes on believing that the window
// before has it, and wouldn't give it back. So this does, unless somebody else has taken it meanwhile. The
// window outlives it.
class KeyboardLoan : public QAbstractNativeEventFilter {
public:
    explicit KeyboardLoan(QWindow& window);
    ~KeyboardLoan() override;
    KeyboardLoan(const KeyboardLoan&) = delete;
    KeyboardLoan& operator=(const KeyboardLoan&) = delete;

    // What the X server says, as Qt passes it on.
    bool nativeEventFilter(const QByteArray& type, void* message, qintptr* result) override;

private:
    QWindow& borrower_;
    const uint32_t owner_;
    uint32_t answer_ = 0;  // the window at which GNOME answers, where we have to ask it
};
