// What the relay selects of the features and kinds of video that we offer. It does so when the session
// begins, and may again when a line has come back or somebody joins: then what the session rests on must
// stay. Any thread.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "remote/common/Json.h"

namespace rc {

inline constexpr int kH264Media = 1;  // the one kind of video that we have

// The feature by which the relay tells when nobody controls this PC any more.
inline constexpr char kControllerRelease[] = "orderedControllerRelease";

// What a session offers. With WebRTC the screens publish the picture, and it doesn't pass the media channel.
std::vector<std::string> OfferedFeatures(bool webrtcMode);

struct Selection {
    std::vector<std::string> features;
    int videoMediaType = kH264Media;

    bool Has(std::string_view feature) const;
};

struct SelectionRules {
    bool webrtcMode = false;
    bool ownDevice = false;
    std::optional<Selection> former{};  // of this session
};

// Whether the message has one at all.
bool HasSelection(const rcjson::Value& message);

// The selection, or why the session can't go on with it: a text for the user.
std::variant<Selection, std::string> ReadSelection(const rcjson::Value& message, const SelectionRules& rules);

}  // namespace rc
