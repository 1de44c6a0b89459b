#include "remote/runner/host/MediaConfig.h"

#include <algorithm>
#include <limits>

namespace rc {

namespace {

constexpr int kMinBitrateKbps = 200;
constexpr int kMaxFps = 60;

// By the pixels of the usual screens: up to 1920 x 1080, up to 2560 x 1440, and more.
int ChooseBySize(QSize size, int small, int middle, int large) {
    const int64_t pixels = int64_t{size.width()} * size.height();
    return pixels <= 1920 * 1080 ? small : pixels <= 2560 * 1440 ? middle : large;
}

int ReadInt(const rcjson::Value& body, std::string_view key) {
    constexpr int64_t kMost = std::numeric_limits<int>::max();
    return static_cast<int>(std::clamp<int64_t>(body.GetInt(key), 0, kMost));
}

bool IsRequestId(const std::string& id) {
    constexpr size_t kLongest = 128;
    return !id.empty() && id.size() <= kLongest &&
           std::ranges::all_of(id, [](char character) { return character > ' ' && character < 0x7F; });
}

}  // namespace

MediaConfigRequest ParseMediaConfig(const rcjson::Value& body) {
    const std::string id = body.GetString("configRequestId");
    return {.targetBitrateKbps = ReadInt(body, "targetBitrateKbps"),
            .maxFps = ReadInt(body, "maxFps"),
            .configRequestId = IsRequestId(id) ? id : ""};
}

MediaConfig ApplyRequest(const MediaConfig& present, const MediaConfigRequest& request, QSize size) {
    const int bitrate = request.targetBitrateKbps > 0 ? request.targetBitrateKbps : present.bitrateKbps;
    const int fps = request.maxFps > 0 ? request.maxFps : present.fps;
    const int allowed = std::max(std::min(bitrate, MaxBitrateForSize(size)), kMinBitrateKbps);
    return {.bitrateKbps = bitrate > 0 ? allowed : 0, .fps = std::clamp(fps, 1, kMaxFps)};
}

int DefaultBitrateForSize(QSize size) {
    return ChooseBySize(size, 4000, 6000, 10000);
}

int MaxBitrateForSize(QSize size) {
    return size.isEmpty() ? 4000 : ChooseBySize(size, 8000, 12000, 20000);
}

rcjson::Value BuildMediaConfig(const MediaConfig& config, const std::string& requestId) {
    rcjson::Object body{
        {"codec", "h264"},      {"profile", "main"},     {"targetBitrateKbps", config.bitrateKbps},
        {"maxFps", config.fps}, {"intraRefresh", false}, {"configRequestIdSupported", true}};
    if (!requestId.empty()) body["configRequestId"] = requestId;
    return body;
}

}  // namespace rc
