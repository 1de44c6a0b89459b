// Types letters that the user's keyboard may not have. They are put on keycodes that it doesn't use, a few at
// a time: the program in front must have read those before they become others.
//
// For one thread at a time, as its connection.
#pragma once

#include <QString>
#include <functional>
#include <mutex>
#include <span>
#include <string_view>

#include "remote/runner/desktop/ForbiddenWindows.h"
#include "remote/runner/desktop/InputArbiter.h"

namespace rc {

class TextTyper {
public:
    // `isInterrupted` is asked again and again: then the rest isn't typed.
    TextTyper(xcb_connection_t* connection, InputArbiter& arbiter, ForbiddenWindows& forbidden,
              std::function<bool()> isInterrupted);

    // Lends the turn to others between the pieces. False when not all of it was typed.
    bool Type(QString text, std::unique_lock<Hands>& turn);

    // Takes away the letters that a program left there that was killed. Needs the arbiter's lock.
    void TidyUp();

private:
    bool TypePieces(std::u32string_view text, std::span<const uint8_t> spareCodes,
                    std::unique_lock<Hands>& turn);
    bool TapAll(std::span<const uint8_t> codes);

    xcb_connection_t* const connection_;
    InputArbiter& arbiter_;
    ForbiddenWindows& forbidden_;  // into which it doesn't type
    const std::function<bool()> isInterrupted_;
    bool isHanging_ = false;  // the program in front, when it was waited for last
};

}  // namespace rc
