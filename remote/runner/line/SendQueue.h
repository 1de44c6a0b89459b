// What a channel has yet to send. When too much waits, pictures give way: first those that others don't build
// upon, then the older ones; the newest stays. Belongs to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <string>
#include <vector>

namespace rc {

struct OutgoingFrame {
    std::string header;
    std::string body;
    uint16_t command = 0;
    bool isDroppable = false;

    size_t GetSize() const { return header.size() + body.size(); }
};

class SendQueue {
public:
    explicit SendQueue(size_t limit) : limit_(limit) {}

    void Add(OutgoingFrame frame);

    // Too much waits even without the pictures. Nothing else is ever dropped.
    bool IsOverfull() const { return size_ > limit_; }

    // The first frames, until they have that size together: the parts to write one after the other.
    std::vector<std::string> Take(size_t size);

    bool IsEmpty() const { return frames_.empty(); }
    size_t GetSize() const { return size_; }

private:
    OutgoingFrame Remove(std::deque<OutgoingFrame>::iterator place);

    const size_t limit_;
    size_t size_ = 0;
    std::deque<OutgoingFrame> frames_;
};

}  // namespace rc
