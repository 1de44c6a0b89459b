// Who is at the other end of a connection within this machine. Any thread.
#pragma once

#include <asio/ip/tcp.hpp>

// Whether a program of this user's has made the connection, which is one of IPv4, and still has it.
bool IsOfThisUser(const asio::ip::tcp::socket& connection);
