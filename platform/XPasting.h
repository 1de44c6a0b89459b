// Lends the clipboard to texts that are typed by pasting them. What the user has copied comes back a second
// after the last one. Belongs to the clipboard's thread.
#pragma once

#include <functional>
#include <optional>

#include "platform/Clipboard.h"
#include "platform/XSelectionOwner.h"
#include "platform/XSelectionReader.h"

class XPasting {
public:
    XPasting(const XServer& server, XSelectionReader& reader, XSelectionOwner& clipboard);

    // Terminals usually paste what is selected, so the text lies there, too. But programs unselect what they
    // have when somebody else takes that, and then the text wouldn't replace it.
    enum class From { Clipboard, Both };

    // Each is called once, unless something else lies there before.
    struct Listener {
        std::function<void(From from)> onKnown{};  // the desktop has read it: from then on programs can
        std::function<void()> onRead{};            // one has
    };
    void Paste(const QByteArray& text, Listener listener);

    // Before something else is pressed. The next text isn't to replace what was selected before a click.
    void Expect(Clipboard::Next next);

    bool IsLent() const { return usersContent_.has_value(); }
    QByteArray GetUsersContent(const char* form) const;  // while it is lent

    void GiveBack(Listener listener);
    void CheckTime();

    // Something new is to lie there: what the user had copied doesn't come back.
    void Forget();

    // When the clipboard's owner has heard of it. False when the user has copied something, or somebody for
    // him.
    bool OnOwner(const xcb_xfixes_selection_notify_event_t& event);
    void OnRequest(const xcb_selection_request_event_t& event);

private:
    void WatchSelection();
    void KeepUsersContent(std::function<void()> onKept);
    void Offer(const QByteArray& text, Listener listener);
    void Claim(const XSelectionOwner::Forms& forms, Listener listener);
    bool IsOfDesktop(xcb_window_t window) const;

    const XServer server_;
    XSelectionReader& reader_;
    XSelectionOwner& clipboard_;
    const xcb_atom_t clipboardName_, allForms_;
    std::optional<XSelectionOwner> selection_;  // once somebody types so
    bool isToReplace_ = false;                  // what is selected
    std::optional<XSelectionOwner::Forms> usersContent_;
    From from_ = From::Both;
    Listener listener_;
    int64_t lastPasteMs_ = 0;
    int expectedNews_ = 0;  // of what is claimed here
};
