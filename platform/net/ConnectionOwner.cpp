#include "platform/net/ConnectionOwner.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <fstream>
#include <string>

using asio::ip::tcp;

namespace {

// The system's connections, a line for each end. Programs may reach IPv4 by a socket of IPv6, too: its
// addresses then begin with this.
struct Table {
    const char* file;
    const char* prefix;
};
constexpr Table kTables[] = {{"/proc/net/tcp", ""}, {"/proc/net/tcp6", "0000000000000000FFFF0000"}};

// As it stands there.
std::string Write(const Table& table, const tcp::endpoint& end) {
    std::array<char, 16> text;
    std::snprintf(text.data(), text.size(), "%08X:%04X ", htonl(end.address().to_v4().to_uint()), end.port());
    return std::string(table.prefix) + text.data();
}

}  // namespace

bool IsOfThisUser(const tcp::socket& connection) {
    asio::error_code error;
    const tcp::endpoint here = connection.local_endpoint(error), there = connection.remote_endpoint(error);
    if (error) return false;
    for (const Table& table : kTables) {
        const std::string otherEnd = Write(table, there) + Write(table, here);
        std::ifstream file(table.file);
        for (std::string line; std::getline(file, line);) {
            const size_t place = line.find(otherEnd);
            if (place == std::string::npos) continue;
            unsigned user = 0, inode = 0;
            std::sscanf(line.c_str() + place + otherEnd.size(), "%*s %*s %*s %*s %u %*s %u", &user, &inode);
            // One that its program has closed belongs to nobody, and has a 0 for both.
            if (inode != 0) return user == getuid();
        }
    }
    return false;
}
