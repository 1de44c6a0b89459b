#include "remote/app/publisher/VideoSdp.h"

#include <algorithm>

namespace rc {

namespace {

constexpr size_t kMaxSdp = 131072;

std::vector<std::string_view> SplitLines(std::string_view sdp) {
    std::vector<std::string_view> lines;
    while (true) {
        const size_t end = sdp.find('\n');
        std::string_view line = sdp.substr(0, end);
        if (end != std::string_view::npos && line.ends_with('\r')) line.remove_suffix(1);
        lines.push_back(line);
        if (end == std::string_view::npos) return lines;
        sdp.remove_prefix(end + 1);
    }
}

}  // namespace

std::string ValidateVideoSdp(std::string_view sdp) {
    if (sdp.size() > kMaxSdp) return "Invalid SDP";
    const std::vector<std::string_view> lines = SplitLines(sdp);
    const auto isMedia = [](std::string_view line) { return line.starts_with("m="); };
    const bool isVideo = std::ranges::count_if(lines, isMedia) == 1 &&
                         std::ranges::find_if(lines, isMedia)->starts_with("m=video ");
    return isVideo ? "" : "Video-only SDP required";
}

}  // namespace rc
