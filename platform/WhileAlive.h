// A callback that ends with its receiver: what calls it later does nothing. For calls that arrive on the UI
// thread.
#pragma once

#include <utility>

#include "platform/UiThread.h"

template <typename Callback>
auto WhileAlive(UiAnchor::Target receiver, Callback callback) {
    return [receiver = std::move(receiver), callback = std::move(callback)](const auto&... arguments) {
        if (receiver.IsAlive()) callback(arguments...);
    };
}
