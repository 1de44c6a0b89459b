#include "remote/runner/line/SendQueue.h"

#include <algorithm>
#include <utility>

#include "remote/common/Log.h"
#include "remote/runner/line/RelayChannel.h"

namespace rc {

void SendQueue::Add(OutgoingFrame frame) {
    size_ += frame.bytes.size();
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
    std::vector<std::string> taken;
    for (size_t takenSize = 0; takenSize < size && !frames_.empty(); takenSize += taken.back().size()) {
        if (frames_.front().command == RC_WEBRTC_SIGNAL) {
            Log(LogLevel::Info, "[webrtc] ctrl encrypted bytes=%zu", frames_.front().bytes.size());
        }
        taken.push_back(Remove(frames_.begin()));
    }
    return taken;
}

std::string SendQueue::Remove(std::deque<OutgoingFrame>::iterator frame) {
    std::string bytes = std::move(frame->bytes);
    size_ -= bytes.size();
    frames_.erase(frame);
    return bytes;
}

}  // namespace rc
