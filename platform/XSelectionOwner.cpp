#include "platform/XSelectionOwner.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "platform/Clipboard.h"
#include "platform/Clock.h"

namespace {

constexpr qsizetype kPieceSize = 128 << 10;  // every X server takes that much at once

}  // namespace

XSelectionOwner::XSelectionOwner(const XServer& server, const char* selection)
    : server_(server),
      selection_(FindXAtom(server, selection)),
      allForms_(FindXAtom(server, "TARGETS")),
      several_(FindXAtom(server, "MULTIPLE")),
      since_(FindXAtom(server, "TIMESTAMP")),
      inPieces_(FindXAtom(server, "INCR")),
      window_(MakeHiddenXWindow(server)) {}

void XSelectionOwner::Claim(const Forms& forms) {
    contents_.clear();
    for (const auto& [name, content] : forms) contents_[FindXAtom(server_, name)] = content;
    ownerSince_ = XCB_CURRENT_TIME;
    xcb_set_selection_owner(server_.connection, window_, selection_, XCB_CURRENT_TIME);
    // An answer comes after all that the server has had to tell before.
    const auto request = xcb_get_selection_owner(server_.connection, selection_);
    const XReply<xcb_get_selection_owner_reply_t> answer(
        xcb_get_selection_owner_reply(server_.connection, request, nullptr));
}

void XSelectionOwner::LetGo() {
    const auto request = xcb_get_selection_owner(server_.connection, selection_);
    const XReply<xcb_get_selection_owner_reply_t> answer(
        xcb_get_selection_owner_reply(server_.connection, request, nullptr));
    if (!answer || answer->owner != window_) return;
    xcb_set_selection_owner(server_.connection, XCB_WINDOW_NONE, selection_, XCB_CURRENT_TIME);
}

std::vector<xcb_atom_t> XSelectionOwner::GetForms() const {
    std::vector<xcb_atom_t> forms;
    for (const auto& [form, content] : contents_) forms.push_back(form);
    return forms;
}

QByteArray XSelectionOwner::GetContent(const char* form) const {
    const auto found = contents_.find(FindXAtom(server_, form));
    return found == contents_.end() ? QByteArray() : found->second;
}

void XSelectionOwner::OnOwner(const xcb_xfixes_selection_notify_event_t& event) {
    if (event.selection != selection_) return;
    if (event.owner == window_) {
        ownerSince_ = event.selection_timestamp;
    } else if (IsOwner()) {  // else it is news from before the claim
        ownerSince_ = XCB_CURRENT_TIME;
        contents_.clear();
    }
}

void XSelectionOwner::OnRequest(const xcb_selection_request_event_t& event) {
    if (event.owner != window_) return;
    // Old programs name no property.
    const Place place{event.requestor, event.property ? event.property : event.target};
    const bool isGiven = event.target == several_ ? GiveSeveral(place) : Give(event.target, place);
    xcb_selection_notify_event_t answer{};
    answer.response_type = XCB_SELECTION_NOTIFY;
    answer.time = event.time;
    answer.requestor = event.requestor;
    answer.selection = event.selection;
    answer.target = event.target;
    answer.property = isGiven ? place.property : xcb_atom_t{XCB_ATOM_NONE};
    std::array<char, 32> message{};  // the size of every event
    memcpy(message.data(), &answer, sizeof answer);
    xcb_send_event(server_.connection, false, event.requestor, XCB_EVENT_MASK_NO_EVENT, message.data());
}

bool XSelectionOwner::GiveSeveral(const Place& place) {
    std::vector<uint32_t> wishes = GetXProperty(server_, place.window, place.property);
    for (size_t i = 0; i + 1 < wishes.size(); i += 2) {
        if (!Give(wishes[i], {place.window, wishes[i + 1]})) wishes[i + 1] = XCB_ATOM_NONE;
    }
    Write(place, FindXAtom(server_, "ATOM_PAIR"), wishes);
    return !wishes.empty();
}

bool XSelectionOwner::Give(xcb_atom_t form, const Place& place) {
    if (form == since_) return Write(place, XCB_ATOM_INTEGER, {ownerSince_}), true;
    if (form == allForms_) {
        std::vector<uint32_t> forms = GetForms();
        forms.insert(forms.end(), {allForms_, several_, since_});
        return Write(place, XCB_ATOM_ATOM, forms), true;
    }
    const auto found = contents_.find(form);
    if (found == contents_.end()) return false;
    const QByteArray& content = found->second;
    if (content.size() <= kPieceSize) return Write(place, form, content), true;
    constexpr uint32_t kEvents = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(server_.connection, place.window, XCB_CW_EVENT_MASK, &kEvents);
    sendings_.insert_or_assign(place, Sending{form, content, TickMs()});
    Write(place, inPieces_, std::vector{static_cast<uint32_t>(content.size())});
    return true;
}

// Whoever has taken a piece deletes it, and gets the next. An empty one is the end.
void XSelectionOwner::OnProperty(const xcb_property_notify_event_t& event) {
    const Place place{event.window, event.atom};
    const auto found = sendings_.find(place);
    if (found == sendings_.end() || event.state != XCB_PROPERTY_DELETE) return;
    Sending& sending = found->second;
    const QByteArray piece = sending.content.mid(sending.sentSize, kPieceSize);
    Write(place, sending.form, piece);
    sending.sentSize += piece.size();
    sending.lastNewsMs = TickMs();
    if (piece.isEmpty()) Stop(found);
}

void XSelectionOwner::CheckPatience() {
    for (auto sending = sendings_.begin(); sending != sendings_.end();) {
        const auto next = std::next(sending);
        if (TickMs() - sending->second.lastNewsMs >= kClipboardPatienceMs) Stop(sending);
        sending = next;
    }
}

void XSelectionOwner::Stop(Sendings::iterator sending) {
    const xcb_window_t window = sending->first.window;
    sendings_.erase(sending);
    const bool isInUse =
        std::ranges::any_of(sendings_, [window](const auto& other) { return other.first.window == window; });
    constexpr uint32_t kNoEvents = XCB_EVENT_MASK_NO_EVENT;
    if (!isInUse) xcb_change_window_attributes(server_.connection, window, XCB_CW_EVENT_MASK, &kNoEvents);
}

void XSelectionOwner::Write(const Place& place, xcb_atom_t type, const std::vector<uint32_t>& numbers) {
    xcb_change_property(server_.connection, XCB_PROP_MODE_REPLACE, place.window, place.property, type, 32,
                        numbers.size(), numbers.data());
}

void XSelectionOwner::Write(const Place& place, xcb_atom_t type, const QByteArray& bytes) {
    xcb_change_property(server_.connection, XCB_PROP_MODE_REPLACE, place.window, place.property, type, 8,
                        bytes.size(), bytes.data());
}
