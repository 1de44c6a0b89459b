// Hands on an X desktop.
#pragma once

#include <functional>

#include "remote/runner/desktop/InputArbiter.h"
#include "remote/runner/desktop/TextTyper.h"

namespace rc {

class XHands : public Hands {
public:
    // They don't type into forbidden windows. `isInterrupted` is asked again and again while they type.
    XHands(xcb_connection_t* connection, ForbiddenWindows& forbidden, std::function<bool()> isInterrupted);

    bool try_lock() override { return arbiter_.try_lock(); }
    void unlock() override { arbiter_.unlock(); }
    void Hold(Holdable what) override { arbiter_.Hold(what); }
    void Release(Holdable what) override { arbiter_.Release(what); }
    void ReleaseAll() override { arbiter_.ReleaseAll(); }
    bool IsHeld(Holdable what) const override { return arbiter_.IsHeld(what); }
    int CountHeld() const override { return arbiter_.CountHeld(); }
    void PointAt(QPoint place) override { MovePointer(connection_, place); }
    void TurnWheel(int clicksUp, int clicksRight) override;
    bool Type(const QString& text, std::unique_lock<Hands>& turn) override { return typer_.Type(text, turn); }

private:
    xcb_connection_t* const connection_;
    InputArbiter arbiter_;
    TextTyper typer_;
};

}  // namespace rc
