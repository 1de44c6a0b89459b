#include "remote/runner/line/SendQueue.h"

#include <algorithm>
#include <utility>

#include "remote/common/Log.h"
#include "remote/runner/line/RelayChannel.h"

namespace rc {

void SendQueue::Add(OutgoingFrame frame) {
    size_ += frame.GetSize();
    frames_.push_back(std::move(frame));
    while (IsOverfull()) {
        auto victim = std::ranges::find(frames_, true, &OutgoingFrame::isDroppable);
        if (victim == frames_.end()) {
            victim = std::ranges::find(frames_, RC_MEDIA_FRAME, &OutgoingFrame::command);
            const bool isNewest = std::ranges::count(frames_, RC_MEDIA_FRAME, &OutgoingFrame::command) < 2;
            if (isNewest) return;
        }
        Remove(victim);
    }
}

std::vector<std::string> SendQueue::Take(size_t size) {
    std::vector<std::string> parts;
    for (size_t taken = 0; taken < size && !frames_.empty();) {
        OutgoingFrame frame = Remove(frames_.begin());
        taken += frame.GetSize();
        if (frame.command == RC_WEBRTC_SIGNAL) {
            Log(LogLevel::Info, "[webrtc] ctrl encrypted bytes=%zu", frame.GetSize());
        }
        parts.push_back(std::move(frame.header));
        parts.push_back(std::move(frame.body));
    }
    return parts;
}

OutgoingFrame SendQueue::Remove(std::deque<OutgoingFrame>::iterator place) {
    OutgoingFrame frame = std::move(*place);
    size_ -= frame.GetSize();
    frames_.erase(place);
    return frame;
}

}  // namespace rc
