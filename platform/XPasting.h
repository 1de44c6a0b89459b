// Lends the clipboard to texts that are typed by pasting them, and the selection, which is what terminals
// paste. What the user has copied comes back a second after the last one. Belongs to the clipboard's thread.
#pragma once

#include <functional>
#include <optional>

#include "platform/XSelectionOwner.h"
#include "platform/XSelectionReader.h"

class XPasting {
public:
    XPasting(const XServer& server, XSelectionReader& reader, XSelectionOwner& clipboard);

    // Each is called once, unless something else lies there before.
    struct Listener {
        std::function<void()> onKnown{};  // the desktop has read it: from then on programs can
        std::function<void()> onRead{};   // one has
    };
    void Paste(const QByteArray& text, Listener listener);

    bool IsLent() const { return usersContent_.has_value(); }
    QByteArray GetUsersContent(const char* form) const;  // while it is lent

    void GiveBack(Listener listener);
    void CheckTime();

    // Something new is to lie there: what the user had copied doesn't come back.
    void Forget();

    // When the clipboard's owner has heard that somebody has taken it. False when that was the user, or
    // somebody for him.
    bool OnOwner();
    void OnRequest(const xcb_selection_request_event_t& event);

private:
    void KeepUsersContent(std::function<void()> onKept);
    void Claim(const XSelectionOwner::Forms& forms, Listener listener);
    bool IsOfDesktop(xcb_window_t window) const;

    const XServer server_;
    XSelectionReader& reader_;
    XSelectionOwner& clipboard_;
    const xcb_atom_t allForms_;
    std::optional<XSelectionOwner> selection_;
    std::optional<XSelectionOwner::Forms> usersContent_;
    Listener listener_;
    int64_t lastPasteMs_ = 0;
    int expectedNews_ = 0;  // of what is claimed here
};
