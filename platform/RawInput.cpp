#include "platform/RawInput.h"

#include <xcb/xinput.h>

#include <algorithm>
#include <span>

#include "platform/Clock.h"
#include "platform/XServer.h"

namespace {

using RawEvent = xcb_input_raw_button_press_event_t;  // the others begin like it

// A mouse may report that it stands still.
bool IsInput(const RawEvent& event) {
    if ((event.response_type & 0x7F) != XCB_GE_GENERIC) return false;
    if (event.event_type != XCB_INPUT_RAW_MOTION) return true;
    const std::span values(xcb_input_raw_button_press_axisvalues_raw(&event),
                           xcb_input_raw_button_press_axisvalues_raw_length(&event));
    return std::ranges::any_of(values, [](const auto& value) { return value.integral || value.frac; });
}

// By the server's clock: that of this machine, which stands still while it sleeps.
int64_t GetAgeMs(const RawEvent& event) {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    const auto nowMs = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
    return static_cast<int32_t>(static_cast<uint32_t>(nowMs) - event.time);
}

}  // namespace

RawInput::RawInput() : lastInputMs_(TickMs()), lastReadMs_(lastInputMs_) {
    if (!GetXServer()) return;
    connection_ = ConnectToX();
    if (!connection_ || !HasXExtension(connection_.get(), xcb_input_id) || !Subscribe()) connection_.reset();
}

// False when the server knows nothing of such news: those of some remote desktops.
bool RawInput::Subscribe() {
    xcb_connection_t* connection = connection_.get();
    // Before 2.2, nothing comes while another program has grabbed the mouse or the keyboard.
    const XReply<xcb_input_xi_query_version_reply_t> version(
        xcb_input_xi_query_version_reply(connection, xcb_input_xi_query_version(connection, 2, 2), nullptr));
    if (!version || version->major_version < 2) return false;
    const struct {
        xcb_input_event_mask_t head;
        uint32_t events;
    } mask = {{XCB_INPUT_DEVICE_ALL_MASTER, 1},
              XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE |
                  XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_RELEASE |
                  XCB_INPUT_XI_EVENT_MASK_RAW_MOTION | XCB_INPUT_XI_EVENT_MASK_RAW_TOUCH_BEGIN |
                  XCB_INPUT_XI_EVENT_MASK_RAW_TOUCH_UPDATE | XCB_INPUT_XI_EVENT_MASK_RAW_TOUCH_END};
    xcb_input_xi_select_events(connection, GetXServer().root, 1, &mask.head);
    xcb_flush(connection);
    return true;
}

std::optional<std::chrono::milliseconds> RawInput::GetIdleTime() {
    if (!connection_) return std::nullopt;
    ReadInput();
    if (xcb_connection_has_error(connection_.get())) return std::nullopt;
    return std::chrono::milliseconds(TickMs() - lastInputMs_);
}

void RawInput::ReadInput() {
    const int64_t now = TickMs();
    while (const XReply<xcb_generic_event_t> event{xcb_poll_for_event(connection_.get())}) {
        const auto& input = reinterpret_cast<const RawEvent&>(*event);
        // The server may be another machine's, with a clock of its own.
        if (IsInput(input)) lastInputMs_ = now - std::clamp<int64_t>(GetAgeMs(input), 0, now - lastReadMs_);
    }
    lastReadMs_ = now;
}
