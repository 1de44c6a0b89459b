#include "platform/XSelectionReader.h"

#include <utility>

#include "platform/Clipboard.h"
#include "platform/Clock.h"

namespace {

constexpr int kLargest = 64 << 20;  // nobody means to paste more

QByteArray GetBytes(const xcb_get_property_reply_t& property) {
    return {static_cast<const char*>(xcb_get_property_value(&property)),
            xcb_get_property_value_length(&property)};
}

}  // namespace

XSelectionReader::XSelectionReader(const XServer& server)
    : server_(server), property_(FindXAtom(server, "CONTENT")), inPieces_(FindXAtom(server, "INCR")) {}

void XSelectionReader::Read(const char* selection, const char* form, OnRead onRead,
                            const std::vector<xcb_atom_t>& parameter) {
    const xcb_window_t window = MakeHiddenXWindow(server_);
    readings_.emplace(window, Reading{std::move(onRead), TickMs()});
    if (!parameter.empty()) {
        xcb_change_property(server_.connection, XCB_PROP_MODE_REPLACE, window, property_, XCB_ATOM_ATOM, 32,
                            parameter.size(), parameter.data());
    }
    xcb_convert_selection(server_.connection, window, FindXAtom(server_, selection), FindXAtom(server_, form),
                          property_, XCB_CURRENT_TIME);
}

void XSelectionReader::CheckPatience() {
    for (auto reading = readings_.begin(); reading != readings_.end();) {
        const auto next = std::next(reading);
        if (TickMs() - reading->second.lastNewsMs >= kClipboardPatienceMs) Finish(reading, {});
        reading = next;
    }
}

void XSelectionReader::GiveUpAll() {
    while (!readings_.empty()) Finish(readings_.begin(), {});
}

void XSelectionReader::OnSelection(const xcb_selection_notify_event_t& event) {
    const auto reading = readings_.find(event.requestor);
    if (reading == readings_.end()) return;
    const auto property = event.property ? TakeProperty(event.requestor) : nullptr;
    if (property && property->type == inPieces_) {
        reading->second.comesInPieces = true;
        reading->second.lastNewsMs = TickMs();
    } else {
        Finish(reading, property ? GetBytes(*property) : QByteArray());
    }
}

// Each piece is written once the one before has been taken away. An empty one is the end.
void XSelectionReader::OnProperty(const xcb_property_notify_event_t& event) {
    const auto found = readings_.find(event.window);
    if (found == readings_.end() || event.state != XCB_PROPERTY_NEW_VALUE) return;
    Reading& reading = found->second;
    if (!reading.comesInPieces) return;
    const auto property = TakeProperty(event.window);
    const QByteArray piece = property ? GetBytes(*property) : QByteArray();
    if (!property || reading.content.size() + piece.size() > kLargest) return Finish(found, {});
    if (piece.isEmpty()) return Finish(found, reading.content);
    reading.content += piece;
    reading.lastNewsMs = TickMs();
}

// Null when it is too large.
XReply<xcb_get_property_reply_t> XSelectionReader::TakeProperty(xcb_window_t window) {
    const auto request = xcb_get_property(server_.connection, true, window, property_,
                                          XCB_GET_PROPERTY_TYPE_ANY, 0, kLargest / 4);
    XReply<xcb_get_property_reply_t> reply(xcb_get_property_reply(server_.connection, request, nullptr));
    if (reply && reply->bytes_after > 0) reply.reset();
    return reply;
}

void XSelectionReader::Finish(Readings::iterator reading, const QByteArray& content) {
    xcb_destroy_window(server_.connection, reading->first);
    const auto finished = readings_.extract(reading);
    finished.mapped().onRead(content);
}
