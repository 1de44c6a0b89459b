// Memory into which the X server writes pictures. Only for this folder.
#pragma once

#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>

#include "platform/XConnection.h"

namespace rc {

class SharedMemory {
public:
    SharedMemory(xcb_connection_t* connection, size_t size)
        : segment(xcb_generate_id(connection)), connection_(connection), size_(size) {
        const auto question = xcb_shm_create_segment(connection, segment, size, /*read_only=*/false);
        const XReply<xcb_shm_create_segment_reply_t> reply(
            xcb_shm_create_segment_reply(connection, question, nullptr));
        if (!reply) return;
        const int file = *xcb_shm_create_segment_reply_fds(connection, reply.get());
        start_ = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
        close(file);
    }
    ~SharedMemory() {
        if (!*this) return;
        xcb_shm_detach(connection_, segment);
        munmap(start_, size_);
    }
    SharedMemory(const SharedMemory&) = delete;
    SharedMemory& operator=(const SharedMemory&) = delete;

    explicit operator bool() const { return start_ != MAP_FAILED; }
    uint8_t* GetStart() const { return static_cast<uint8_t*>(start_); }

    const xcb_shm_seg_t segment;

private:
    xcb_connection_t* const connection_;
    const size_t size_;
    void* start_ = MAP_FAILED;
};

}  // namespace rc
