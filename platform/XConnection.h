// A connection of one's own to the X server, for whoever can't share Qt's: on another thread, or to get
// events that Qt would take. Each is for one thread.
#pragma once

#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>

struct XDisconnect {
    void operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }
};
using XConnection = std::unique_ptr<xcb_connection_t, XDisconnect>;

// Null without a display. Without a name it is that of the session.
XConnection ConnectToX(const char* display = nullptr);

xcb_window_t GetXRoot(xcb_connection_t* connection);

// Ask before the first use: a server cuts off whoever uses an extension that it doesn't have.
bool HasXExtension(xcb_connection_t* connection, xcb_extension_t& extension);

// What the server answers, freed at the end.
struct XReplyDeleter {
    void operator()(void* reply) const { free(reply); }
};
template <typename Reply>
using XReply = std::unique_ptr<Reply, XReplyDeleter>;
