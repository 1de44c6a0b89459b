#include "tests/remote/runner/pipewire/SentScreen.h"

#include <gtest/gtest.h>
#include <spa/param/video/format-utils.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <QFile>
#include <QPainter>
#include <cstring>

#include "tests/WaitUntil.h"

namespace {

const spa_pod* Describe(QSize size, spa_pod_builder& builder) {
    const spa_rectangle pixels(size.width(), size.height());
    const spa_fraction whenever = {0, 1}, least = {1, 1}, most = {60, 1};
    return static_cast<spa_pod*>(spa_pod_builder_add_object(
        &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat,      //
        SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),      //
        SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),  //
        SPA_FORMAT_VIDEO_format, SPA_POD_Id(SPA_VIDEO_FORMAT_BGRx),  //
        SPA_FORMAT_VIDEO_size, SPA_POD_Rectangle(&pixels),           //
        SPA_FORMAT_VIDEO_framerate, SPA_POD_Fraction(&whenever),     //
        SPA_FORMAT_VIDEO_maxFramerate, SPA_POD_CHOICE_RANGE_Fraction(&most, &least, &most)));
}

}  // namespace

PipeWireServer::PipeWireServer() {
    qputenv("XDG_RUNTIME_DIR", folder_.path().toUtf8());
    Start(server_, "pipewire");
    EXPECT_TRUE(WaitUntil([this] { return QFile::exists(folder_.filePath("pipewire-0")); }));
    Start(manager_, "wireplumber");
}

void PipeWireServer::Start(QProcess& process, const QString& program) {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("DBUS_SESSION_BUS_ADDRESS", bus_.GetAddress());
    process.setProcessEnvironment(environment);
    process.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGKILL); });
    process.start(program, QStringList());
    EXPECT_TRUE(process.waitForStarted());
}

int PipeWireServer::Connect() const {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path{}};
    std::strcpy(address.sun_path, folder_.filePath("pipewire-0").toUtf8());
    const int connection = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    EXPECT_EQ(connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    return connection;
}

void PipeWireServer::Stop() {
    for (QProcess* process : {&manager_, &server_}) {
        process->kill();
        process->waitForFinished();
    }
}

SentScreen::SentScreen(QSize size) : picture_(size, QImage::Format_RGB32) {
    picture_.fill(Qt::black);
    pw_init(nullptr, nullptr);
    loop_ = pw_thread_loop_new("screen", nullptr);
    static const pw_stream_events events = [] {
        pw_stream_events all{};
        all.version = PW_VERSION_STREAM_EVENTS;
        all.state_changed = [](void* self, pw_stream_state, pw_stream_state state, const char*) {
            if (state == PW_STREAM_STATE_STREAMING) static_cast<SentScreen*>(self)->Send();
        };
        all.param_changed = [](void* self, uint32_t id, const spa_pod* format) {
            if (format && id == SPA_PARAM_Format) static_cast<SentScreen*>(self)->MakeRoom();
        };
        return all;
    }();
    stream_ = pw_stream_new_simple(
        pw_thread_loop_get_loop(loop_), "screen",
        pw_properties_new(PW_KEY_NODE_NAME, "screen", PW_KEY_MEDIA_CLASS, "Stream/Output/Video", nullptr),
        &events, this);
    uint8_t memory[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
    const spa_pod* format = Describe(size, builder);
    constexpr auto kFlags = static_cast<pw_stream_flags>(PW_STREAM_FLAG_DRIVER | PW_STREAM_FLAG_MAP_BUFFERS);
    EXPECT_EQ(pw_stream_connect(stream_, PW_DIRECTION_OUTPUT, PW_ID_ANY, kFlags, &format, 1), 0);
    pw_thread_loop_start(loop_);
    EXPECT_TRUE(WaitUntil([this] { return GetStream() != PW_ID_ANY; }));
}

SentScreen::~SentScreen() {
    pw_thread_loop_stop(loop_);
    pw_stream_destroy(stream_);
    pw_thread_loop_destroy(loop_);
}

uint32_t SentScreen::GetStream() const {
    pw_thread_loop_lock(loop_);
    const uint32_t stream = pw_stream_get_node_id(stream_);
    pw_thread_loop_unlock(loop_);
    return stream;
}

void SentScreen::Fill(const QRect& place, QColor colour) {
    pw_thread_loop_lock(loop_);
    QPainter(&picture_).fillRect(place, colour);
    Send();
    pw_thread_loop_unlock(loop_);
}

void SentScreen::Grow(QSize size) {
    uint8_t memory[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
    const spa_pod* format = Describe(size, builder);
    pw_thread_loop_lock(loop_);
    picture_ = picture_.copy(QRect({}, size));
    pw_stream_update_params(stream_, &format, 1);
    pw_thread_loop_unlock(loop_);
}

void SentScreen::MakeRoom() {
    uint8_t memory[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
    const int size = picture_.sizeInBytes(), row = picture_.bytesPerLine();
    const auto* buffers = static_cast<spa_pod*>(
        spa_pod_builder_add_object(&builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers,       //
                                   SPA_PARAM_BUFFERS_buffers, SPA_POD_CHOICE_RANGE_Int(16, 2, 16),  //
                                   SPA_PARAM_BUFFERS_blocks, SPA_POD_Int(1),                        //
                                   SPA_PARAM_BUFFERS_size, SPA_POD_Int(size),                       //
                                   SPA_PARAM_BUFFERS_stride, SPA_POD_Int(row)));
    pw_stream_update_params(stream_, &buffers, 1);
}

void SentScreen::Send() {
    pw_buffer* const buffer = pw_stream_dequeue_buffer(stream_);
    if (!buffer) return;
    const spa_data& data = buffer->buffer->datas[0];
    const uint32_t size = picture_.sizeInBytes();
    const bool hasRoom = size <= data.maxsize;  // for a picture that has grown, more is on its way
    if (hasRoom) std::memcpy(data.data, picture_.constBits(), size);
    *data.chunk = {.offset = 0,
                   .size = hasRoom ? size : 0,
                   .stride = static_cast<int32_t>(picture_.bytesPerLine()),
                   .flags = 0};
    pw_stream_queue_buffer(stream_, buffer);
}

void SentScreen::Unplug() {
    pw_thread_loop_lock(loop_);
    pw_stream_disconnect(stream_);
    pw_thread_loop_unlock(loop_);
}
