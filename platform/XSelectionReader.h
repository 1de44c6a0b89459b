// Gets what other programs hold for everybody, such as the content of the clipboard. They hand it over in one
// piece or in many, and some never do. Belongs to the clipboard's thread.
#pragma once

#include <QByteArray>
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "platform/XServer.h"

class XSelectionReader {
public:
    explicit XSelectionReader(const XServer& server);

    // Asks whoever holds the selection for its content in this form. What a request says besides lies in the
    // parameter. Called once, with nothing when the content doesn't come whole.
    using OnRead = std::function<void(const QByteArray& content)>;
    void Read(const char* selection, const char* form, OnRead onRead,
              const std::vector<xcb_atom_t>& parameter = {});

    bool IsReading() const { return !readings_.empty(); }

    // Gives up those who have been silent for too long.
    void CheckPatience();
    void GiveUpAll();

    void OnSelection(const xcb_selection_notify_event_t& event);
    void OnProperty(const xcb_property_notify_event_t& event);

private:
    struct Reading {
        OnRead onRead;
        int64_t lastNewsMs;
        bool comesInPieces = false;
        QByteArray content = {};
    };
    // Each has a window of its own: who answers late answers to one that is gone.
    using Readings = std::map<xcb_window_t, Reading>;

    XReply<xcb_get_property_reply_t> TakeProperty(xcb_window_t window);
    void Finish(Readings::iterator reading, const QByteArray& content);

    const XServer server_;
    const xcb_atom_t property_;
    const xcb_atom_t inPieces_;
    Readings readings_;
};
