#include "messenger/chat/SendQueue.h"

#include <utility>

using namespace std::chrono_literals;

void SendQueue::Add(const std::string& channelCode, Send send) {
    const auto [room, isFree] =
        rooms_.try_emplace(channelCode, [this, channelCode] { SendNext(channelCode); });
    room->second.waiting.push_back(std::move(send));
    if (isFree) SendNext(channelCode);
}

void SendQueue::SendNext(const std::string& channelCode) {
    const auto found = rooms_.find(channelCode);
    Room& room = found->second;
    if (room.waiting.empty()) {
        rooms_.erase(found);
        return;
    }
    const Send send = std::move(room.waiting.front());
    room.waiting.pop_front();
    room.turn = ++lastTurn_;
    room.patience.StartOnce(10s);
    // The answer may come before this returns, or when it is no longer waited for.
    send([this, channelCode, turn = room.turn] {
        const auto current = rooms_.find(channelCode);
        if (current != rooms_.end() && current->second.turn == turn) SendNext(channelCode);
    });
}
