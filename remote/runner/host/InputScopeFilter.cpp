#include "remote/runner/host/InputScopeFilter.h"

#include <algorithm>
#include <cmath>

namespace rc {

namespace {

constexpr double kFullRange = 65535;

// Keys by their USB usage.
enum Key : int64_t {
    kFirstKey = 4,
    kEscape = 41,
    kBackspace = 42,
    kTab = 43,
    kF1 = 58,
    kF2 = 59,
    kF12 = 69,
    kPrintScreen = 70,
    kDelete = 76,
    kArrowRight = 79,
    kArrowUp = 82,
    kKeypadDelete = 99,
    kLeftCtrl = 224,
    kLeftAlt = 226,
    kLeftSuper = 227,
    kRightCtrl = 228,
    kRightAlt = 230,
    kRightSuper = 231,
    kLastKey = 231,
};

// With Ctrl and Alt: the desktop's own dialog, the end of the display server, a console, another desktop.
bool IsForTheDesktop(int64_t key) {
    return key == kDelete || key == kKeypadDelete || key == kBackspace || (key >= kF1 && key <= kF12) ||
           (key >= kArrowRight && key <= kArrowUp);
}

bool LeadsElsewhere(int64_t key, const std::set<int64_t>& held) {
    const auto isHeld = [&](int64_t one, int64_t other) {
        return held.contains(one) || held.contains(other);
    };
    const bool ctrl = isHeld(kLeftCtrl, kRightCtrl);
    const bool alt = isHeld(kLeftAlt, kRightAlt);
    // Alt+F2 opens a field for commands. Some desktops let it take all keys, whatever has the focus.
    return key == kPrintScreen || key == kLeftSuper || key == kRightSuper ||
           (alt && (isHeld(kTab, kEscape) || isHeld(kF1, kF2))) || (ctrl && held.contains(kEscape)) ||
           (ctrl && alt && std::ranges::any_of(held, IsForTheDesktop));
}

// Moves a position into the window, along one side of the screen.
int64_t ClampNormalized(int64_t position, int screenStart, int screenSize, int start, int size) {
    const double pixel = position * (screenSize - 1) / kFullRange + screenStart;
    const double inside = std::max<double>(std::min<double>(pixel, start + size - 1), start);
    return std::llround((inside - screenStart) * kFullRange / (screenSize - 1));
}

}  // namespace

std::optional<rcjson::Value> InputScopeFilter::Filter(const rcjson::Value& event,
                                                      const DesktopGeometry& geometry,
                                                      const SharedWindowState& window) {
    wasBlocked_ = false;
    if (!window.exists) return {};
    const std::string kind = event.GetString("t");
    const bool needsFront = kind == "kb" || kind == "text" || kind == "mw";
    wasBlocked_ = needsFront && !window.foreground;
    if (wasBlocked_) return {};
    if (kind == "kb" && !MayPassKey(event)) return {};
    return FilterPointer(event, geometry, window.window.place);
}

bool InputScopeFilter::MayPassKey(const rcjson::Value& event) {
    const int64_t key = event.GetInt("hid", -1);
    const rcjson::Value* down = event.Find("down");
    if (key < kFirstKey || key > kLastKey || !down || !down->IsBool()) return false;
    std::set<int64_t> held = heldKeys_;
    if (down->AsBool()) {
        held.insert(key);
    } else {
        held.erase(key);
    }
    wasBlocked_ = LeadsElsewhere(key, held);
    if (!wasBlocked_) heldKeys_ = std::move(held);
    return !wasBlocked_;
}

std::optional<rcjson::Value> InputScopeFilter::FilterPointer(const rcjson::Value& event,
                                                             const DesktopGeometry& geometry,
                                                             const QRect& window) {
    const std::string kind = event.GetString("t");
    if (kind != "mm" && kind != "mb" && kind != "mw") return event;
    const int64_t x = event.GetInt("x", -1), y = event.GetInt("y", -1);
    const bool isInside = PointInWindowRect(x, y, geometry, window);
    const rcjson::Value* button = event.Find("btn");
    const bool isButton = kind == "mb" && button && button->IsInteger();
    const bool isPress = event.GetBool("down"), isRelease = !event.GetBool("down", true);

    // What was pressed inside is always let go of, if need be at the window's edge.
    if (isButton && isRelease && heldButtons_.erase(button->AsInt()) > 0 && !isInside) {
        if (lastX_ < 0) return event;
        const QRect& screen = geometry.screen;
        lastX_ = ClampNormalized(lastX_, screen.x(), screen.width(), window.x(), window.width());
        lastY_ = ClampNormalized(lastY_, screen.y(), screen.height(), window.y(), window.height());
        rcjson::Object moved = event.AsObject();
        moved["x"] = lastX_;
        moved["y"] = lastY_;
        return moved;
    }
    if (!isInside) return {};
    if (isButton && isPress) heldButtons_.insert(button->AsInt());
    lastX_ = x;
    lastY_ = y;
    return event;
}

}  // namespace rc
