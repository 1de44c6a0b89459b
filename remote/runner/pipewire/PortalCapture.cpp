#include "remote/runner/pipewire/PortalCapture.h"

#include <spa/param/video/format-utils.h>
#include <unistd.h>

#include <QDebug>
#include <cstring>
#include <utility>

#include "remote/runner/desktop/PipeWireModule.h"

namespace rc {

namespace {

class Lock {
public:
    explicit Lock(pw_thread_loop* loop) : loop_(loop) { pw_thread_loop_lock(loop_); }
    ~Lock() { pw_thread_loop_unlock(loop_); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

private:
    pw_thread_loop* const loop_;
};

// What PipeWire is told in its own form, which it copies.
class Parameters {
public:
    const spa_pod* DescribePictures() {
        const spa_rectangle usual = {1920, 1080}, least = {1, 1}, most = {16384, 16384};
        const spa_fraction whenever = {0, 1}, usualRate = {30, 1}, leastRate = {0, 1}, mostRate = {60, 1};
        return static_cast<spa_pod*>(spa_pod_builder_add_object(
            &builder_, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat,  //
            SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),   //
            SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw), SPA_FORMAT_VIDEO_format,
            SPA_POD_CHOICE_ENUM_Id(3, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRA),
            SPA_FORMAT_VIDEO_size, SPA_POD_CHOICE_RANGE_Rectangle(&usual, &least, &most),  //
            SPA_FORMAT_VIDEO_framerate, SPA_POD_Fraction(&whenever),                       //
            SPA_FORMAT_VIDEO_maxFramerate, SPA_POD_CHOICE_RANGE_Fraction(&usualRate, &leastRate, &mostRate)));
    }

    // In memory, not on the graphics card. So many may wait at once, since on a busy PC they are taken late.
    const spa_pod* DescribeBuffers() {
        return static_cast<spa_pod*>(spa_pod_builder_add_object(
            &builder_, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers,    //
            SPA_PARAM_BUFFERS_buffers, SPA_POD_CHOICE_RANGE_Int(8, 2, 8),  //
            SPA_PARAM_BUFFERS_dataType,
            SPA_POD_CHOICE_FLAGS_Int((1 << SPA_DATA_MemFd) | (1 << SPA_DATA_MemPtr))));
    }

private:
    uint8_t memory_[1024];
    spa_pod_builder builder_ = SPA_POD_BUILDER_INIT(memory_, sizeof memory_);
};

}  // namespace

std::unique_ptr<Capture> CapturePipeWire(int connection, uint32_t stream) {
    pw_init(nullptr, nullptr);
    auto capture = std::make_unique<PortalCapture>(connection, stream);
    return capture->IsReady() ? std::move(capture) : nullptr;
}

PortalCapture::PortalCapture(int connection, uint32_t stream)
    : loop_(pw_thread_loop_new("pictures", nullptr)) {
    if (loop_) context_.reset(pw_context_new(pw_thread_loop_get_loop(loop_.get()), nullptr, 0));
    if (!context_) {
        close(connection);
        return;
    }
    core_.reset(pw_context_connect_fd(context_.get(), connection, nullptr, 0));
    isReady_ = core_ && Connect(stream) && pw_thread_loop_start(loop_.get()) == 0;
}

PortalCapture::~PortalCapture() {
    if (stream_) {
        // Without the loop's thread, PipeWire would tell of pictures in another one.
        const Lock lock(loop_.get());
        pw_stream_disconnect(stream_.get());
    }
    if (loop_) pw_thread_loop_stop(loop_.get());
    stream_.reset();  // its last events come meanwhile
}

bool PortalCapture::Connect(uint32_t stream) {
    stream_.reset(pw_stream_new(core_.get(), "qz_remote",
                                pw_properties_new(PW_KEY_MEDIA_TYPE, "Video", PW_KEY_MEDIA_CATEGORY,
                                                  "Capture", PW_KEY_MEDIA_ROLE, "Screen", nullptr)));
    if (!stream_) return false;
    pw_stream_add_listener(stream_.get(), &listener_, &GetEvents(), this);
    const auto onTimer = [](void* self, uint64_t) {
        static_cast<PortalCapture*>(self)->BeginAnewWithoutPicture();
    };
    firstPictureTimer_ = pw_loop_add_timer(pw_thread_loop_get_loop(loop_.get()), onTimer, this);
    Parameters parameters;
    const spa_pod* pictures = parameters.DescribePictures();
    // When the monitor goes, it gets no other one in its place.
    constexpr auto kFlags = static_cast<pw_stream_flags>(
        PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_DONT_RECONNECT | PW_STREAM_FLAG_MAP_BUFFERS);
    return pw_stream_connect(stream_.get(), PW_DIRECTION_INPUT, stream, kFlags, &pictures, 1) >= 0;
}

CaptureResult PortalCapture::Acquire(int timeoutMs, CapturedFrame& frame) {
    const Lock lock(loop_.get());
    timespec end{};
    pw_thread_loop_get_time(loop_.get(), &end, int64_t{timeoutMs} * SPA_NSEC_PER_MSEC);
    QRect changed = Update();
    while (changed.isEmpty() && !isLost_ && pw_thread_loop_timed_wait_full(loop_.get(), &end) == 0)
        changed = Update();
    if (isLost_) return CaptureResult::Lost;
    if (changed.isEmpty()) return CaptureResult::Nothing;
    frame = Describe(picture_, changed, std::exchange(isFirst_, false));
    return CaptureResult::Frame;
}

// Returns what is to be shown anew.
QRect PortalCapture::Update() {
    QRect changed;
    if (newest_) {
        const spa_data& data = newest_->buffer->datas[0];
        const auto* const pixels = static_cast<const uint8_t*>(data.data) + data.chunk->offset;
        changed = CopyChanges(
            QImage(pixels, size_.width(), size_.height(), data.chunk->stride, QImage::Format_RGB32));
        pw_stream_queue_buffer(stream_.get(), std::exchange(newest_, nullptr));
    }
    if (!picture_.isNull() && std::exchange(refreshRequested_, false)) changed = picture_.rect();
    return changed;
}

QRect PortalCapture::CopyChanges(const QImage& newest) {
    const size_t rowLength = 4 * newest.width();
    int first = 0, end = newest.height();
    if (picture_.size() == newest.size()) {
        const auto isSame = [&](int row) {
            return std::memcmp(picture_.constScanLine(row), newest.constScanLine(row), rowLength) == 0;
        };
        while (first < end && isSame(first)) ++first;
        while (first < end && isSame(end - 1)) --end;
    } else {
        picture_ = QImage(newest.size(), QImage::Format_RGB32);
        isFirst_ = true;
    }
    for (int row = first; row < end; ++row)
        std::memcpy(picture_.scanLine(row), newest.constScanLine(row), rowLength);
    return {0, first, newest.width(), end - first};
}

// ---- PipeWire's thread

const pw_stream_events& PortalCapture::GetEvents() {
    static const pw_stream_events events = [] {
        pw_stream_events all{};
        all.version = PW_VERSION_STREAM_EVENTS;
        all.state_changed = [](void* self, pw_stream_state, pw_stream_state state, const char* error) {
            static_cast<PortalCapture*>(self)->OnState(state, error);
        };
        all.param_changed = [](void* self, uint32_t id, const spa_pod* parameter) {
            if (parameter && id == SPA_PARAM_Format) static_cast<PortalCapture*>(self)->OnFormat(*parameter);
        };
        all.remove_buffer = [](void* self, pw_buffer* buffer) {
            pw_buffer*& newest = static_cast<PortalCapture*>(self)->newest_;
            if (buffer == newest) newest = nullptr;
        };
        all.process = [](void* self) { static_cast<PortalCapture*>(self)->OnPictures(); };
        return all;
    }();
    return events;
}

// While nothing is shared it only pauses: the desktop's portal tells of the end.
void PortalCapture::OnState(pw_stream_state state, const char* error) {
    if (state == PW_STREAM_STATE_STREAMING) {
        timespec patience = {.tv_sec = 0, .tv_nsec = 300 * SPA_NSEC_PER_MSEC};
        pw_loop_update_timer(pw_thread_loop_get_loop(loop_.get()), firstPictureTimer_, &patience, nullptr,
                             false);
    }
    if (state != PW_STREAM_STATE_ERROR && state != PW_STREAM_STATE_UNCONNECTED) return;
    if (error) qWarning("PipeWire sends no pictures any more: %s", error);
    isLost_ = true;
    pw_thread_loop_signal(loop_.get(), false);
}

// The first one is lost when it is sent before PipeWire has got ready here, and a still screen sends no
// other.
void PortalCapture::BeginAnewWithoutPicture() {
    if (hasPicture_) return;
    pw_stream_set_active(stream_.get(), false);
    pw_stream_set_active(stream_.get(), true);
}

void PortalCapture::OnFormat(const spa_pod& format) {
    spa_video_info_raw info{};
    if (spa_format_video_raw_parse(&format, &info) < 0) return;
    // One that waits has the former size.
    if (newest_) pw_stream_queue_buffer(stream_.get(), std::exchange(newest_, nullptr));
    // The encoder takes even sizes only.
    size_ = QSize(info.size.width & ~1, info.size.height & ~1);
    Parameters parameters;
    const spa_pod* buffers = parameters.DescribeBuffers();
    pw_stream_update_params(stream_.get(), &buffers, 1);
}

void PortalCapture::OnPictures() {
    while (pw_buffer* const next = pw_stream_dequeue_buffer(stream_.get())) {
        const spa_chunk& chunk = *next->buffer->datas[0].chunk;
        const bool isPicture = chunk.size > 0 && !(chunk.flags & SPA_CHUNK_FLAG_CORRUPTED);
        hasPicture_ |= isPicture;
        pw_buffer* const needless = isPicture ? std::exchange(newest_, next) : next;
        if (needless) pw_stream_queue_buffer(stream_.get(), needless);
    }
    pw_thread_loop_signal(loop_.get(), false);
}

}  // namespace rc
