#include "platform/XConnection.h"

XConnection ConnectToX(const char* display) {
    XConnection connection(xcb_connect(display, nullptr));
    if (xcb_connection_has_error(connection.get())) return nullptr;
    return connection;
}

xcb_window_t GetXRoot(xcb_connection_t* connection) {
    return xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
}

bool HasXExtension(xcb_connection_t* connection, xcb_extension_t& extension) {
    const xcb_query_extension_reply_t* data = xcb_get_extension_data(connection, &extension);
    return data && data->present;
}
