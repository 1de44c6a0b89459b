#include "platform/XConnection.h"

XConnection ConnectToX() {
    XConnection connection(xcb_connect(nullptr, nullptr));
    if (xcb_connection_has_error(connection.get())) return nullptr;
    return connection;
}

xcb_window_t GetXRoot(xcb_connection_t* connection) {
    return xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
}
