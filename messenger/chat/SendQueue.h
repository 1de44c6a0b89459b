// Lets the chats of a room, or what is done with them, go to the server one after the other, so that they
// arrive in the order in which they were written: each request takes a connection of its own, and may
// overtake the one before. Rooms don't wait for each other. UI thread.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <string>

#include "platform/Timer.h"

class SendQueue {
public:
    // Sends one chat, and calls `done` when the server has answered or can't be reached. After ten seconds
    // the next one's turn comes all the same.
    using Send = std::function<void(std::function<void()> done)>;

    // `send` is called when its turn has come; at once when nothing else of the room is under way.
    void Add(const std::string& channelCode, Send send);

    void Clear() { rooms_.clear(); }

private:
    struct Room {
        explicit Room(std::function<void()> onSilence) : patience(std::move(onSilence)) {}

        std::deque<Send> waiting;
        uint64_t turn = 0;  // whose it is, of those that were ever sent
        Timer patience;
    };

    void SendNext(const std::string& channelCode);

    std::map<std::string, Room> rooms_;  // with a chat under way
    uint64_t lastTurn_ = 0;
};
