// The changing picture of a monitor, as the desktop sends it by PipeWire, with the mouse pointer in it.
//
// A thread of PipeWire's takes each picture as soon as it comes, and keeps the newest. The desktop has room
// for a few only: what it draws while they wait is lost, and the last of it would be missing for as long as
// nothing else changes.
#pragma once

#include <pipewire/pipewire.h>

#include <memory>

#include "remote/runner/desktop/Capture.h"

namespace rc {

class PortalCapture final : public Capture {
public:
    // The connection is closed with it.
    PortalCapture(int connection, uint32_t stream);
    ~PortalCapture() override;

    bool IsReady() const { return isReady_; }

    CaptureResult Acquire(int timeoutMs, CapturedFrame& frame) override;
    void RequestRefresh() override { refreshRequested_ = true; }

private:
    bool Connect(uint32_t stream);
    QRect Update();
    QRect CopyChanges(const QImage& newest);

    // ---- PipeWire's thread
    static const pw_stream_events& GetEvents();
    void OnState(pw_stream_state state, const char* error);
    void OnFormat(const spa_pod& format);
    void OnPictures();
    void BeginAnewWithoutPicture();

    template <auto free>
    struct Free {
        void operator()(auto* object) const { free(object); }
    };
    const std::unique_ptr<pw_thread_loop, Free<pw_thread_loop_destroy>> loop_;
    std::unique_ptr<pw_context, Free<pw_context_destroy>> context_;
    std::unique_ptr<pw_core, Free<pw_core_disconnect>> core_;
    std::unique_ptr<pw_stream, Free<pw_stream_destroy>> stream_;
    spa_hook listener_{};
    spa_source* firstPictureTimer_ = nullptr;  // ends with the loop
    bool isReady_ = false;

    // Under the loop's lock.
    bool isLost_ = false;
    bool hasPicture_ = false;
    QSize size_;
    pw_buffer* newest_ = nullptr;  // null once it is in the picture

    QImage picture_;
    bool isFirst_ = true;
    bool refreshRequested_ = false;
};

}  // namespace rc
