// How fast and how finely the picture comes: what the viewer asks for, what a screen may need at most, and
// what we tell him. Any thread.
#pragma once

#include <QSize>
#include <string>

#include "remote/common/Json.h"

namespace rc {

// 0 and an empty text stand for what he doesn't say.
struct MediaConfigRequest {
    int targetBitrateKbps = 0;
    int maxFps = 0;
    std::string configRequestId;
};
MediaConfigRequest ParseMediaConfig(const rcjson::Value& body);

struct MediaConfig {
    int bitrateKbps = 0;  // the usual one for the picture's size
    int fps = 30;

    bool operator==(const MediaConfig&) const = default;
};

// The present one with what the viewer asks for, as far as a picture of this size may have it.
MediaConfig ApplyRequest(const MediaConfig& present, const MediaConfigRequest& request, QSize size);

int DefaultBitrateForSize(QSize size);
int MaxBitrateForSize(QSize size);  // 4000 without a size

rcjson::Value BuildMediaConfig(const MediaConfig& config, const std::string& requestId);

}  // namespace rc
