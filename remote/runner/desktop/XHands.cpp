#include "remote/runner/desktop/XHands.h"

#include <cstdlib>
#include <utility>

namespace rc {

XHands::XHands(xcb_connection_t* connection, ForbiddenWindows& forbidden, std::function<bool()> isInterrupted)
    : connection_(connection),
      arbiter_(connection),
      typer_(connection, arbiter_, forbidden, std::move(isInterrupted)) {
    if (const std::unique_lock turn(arbiter_, std::try_to_lock); turn) typer_.TidyUp();
}

// Each click presses the button of its direction.
void XHands::TurnWheel(int clicksUp, int clicksRight) {
    const auto turn = [this](int clicks, uint8_t forth, uint8_t back) {
        const Holdable button = {Holdable::Kind::Button, clicks > 0 ? forth : back};
        for (int i = 0; i < std::abs(clicks); ++i) Tap(connection_, button);
    };
    turn(clicksUp, 4, 5);
    turn(clicksRight, 7, 6);
}

}  // namespace rc
