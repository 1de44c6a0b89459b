// Holds what this program has put on the clipboard, and gives it to every program that pastes: in pieces when
// it is large. Belongs to the clipboard's thread.
#pragma once

#include <xcb/xfixes.h>

#include <QByteArray>
#include <compare>
#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "platform/XServer.h"

class XSelectionOwner {
public:
    XSelectionOwner(const XServer& server, const char* selection);

    // The same content in each form that others may ask for, with the form's name.
    using Forms = std::vector<std::pair<const char*, QByteArray>>;

    // Takes the selection over. Whether that has worked is known when the events that then wait are handled.
    void Claim(const Forms& forms);
    void LetGo();  // unless somebody else has taken it
    bool IsOwner() const { return ownerSince_ != XCB_CURRENT_TIME; }

    std::vector<xcb_atom_t> GetForms() const;
    QByteArray GetContent(const char* form) const;  // empty when there is none in this form

    // While somebody takes pieces. Who has stopped doing so is given up.
    bool IsSending() const { return !sendings_.empty(); }
    void CheckPatience();

    void OnOwner(const xcb_xfixes_selection_notify_event_t& event);
    void OnRequest(const xcb_selection_request_event_t& event);  // which may be for another owner
    void OnProperty(const xcb_property_notify_event_t& event);

private:
    struct Place {
        xcb_window_t window;
        xcb_atom_t property;
        auto operator<=>(const Place&) const = default;
    };
    struct Sending {
        xcb_atom_t form;
        QByteArray content;
        int64_t lastNewsMs;
        qsizetype sentSize = 0;
    };
    using Sendings = std::map<Place, Sending>;

    bool Give(xcb_atom_t form, const Place& place);
    bool GiveSeveral(const Place& place);
    void Stop(Sendings::iterator sending);
    void Write(const Place& place, xcb_atom_t type, const std::vector<uint32_t>& numbers);
    void Write(const Place& place, xcb_atom_t type, const QByteArray& bytes);

    const XServer server_;
    const xcb_atom_t selection_;
    const xcb_atom_t allForms_;
    const xcb_atom_t several_;
    const xcb_atom_t since_;
    const xcb_atom_t inPieces_;
    const xcb_window_t window_;
    std::map<xcb_atom_t, QByteArray> contents_;
    xcb_timestamp_t ownerSince_ = XCB_CURRENT_TIME;
    Sendings sendings_;
};
