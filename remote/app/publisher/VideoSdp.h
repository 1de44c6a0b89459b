// Keeps the picture's WebRTC connection to a narrow shape that can be checked: which codecs are offered, and
// what the other end may answer. Any thread.
//
// The checks return what is wrong, for the log; empty when nothing is.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace rc {

enum class PublishMode {
    Server,  // the backend's server takes the picture, and passes it on
    Peer,    // it goes from one end to the other
};

struct VideoCodec {
    std::string mimeType;
    int64_t clockRate = 0;
    std::string sdpFmtpLine{};  // empty without one

    bool operator==(const VideoCodec&) const = default;
};

struct CodecChoice {
    std::vector<VideoCodec> codecs{};  // the best one first
    std::string error{};               // why there is none
};
CodecChoice SelectRemoteVideoCodecs(const std::vector<VideoCodec>& capabilities, PublishMode mode);

// One video section, and nothing else.
std::string ValidateVideoSdp(std::string_view sdp);

// Besides, a peer's answer has exactly one pattern of transport, direction, keys and candidates.
std::string ValidatePeerVideoSdp(std::string_view sdp);

}  // namespace rc
