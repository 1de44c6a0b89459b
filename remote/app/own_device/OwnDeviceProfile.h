// What the own-device folder keeps of this PC, in "own_device.json". Any thread.
#pragma once

#include <QString>
#include <string>

namespace rc {

struct OwnDeviceProfile {
    std::string deviceId;  // by which the backend knows this PC
    QString name{};        // that the user has given it; may be empty
    std::string server{};  // of the latest login: "https://host:443"; may be empty
    bool autoStart = false;

    bool operator==(const OwnDeviceProfile&) const = default;

    static std::string NewDeviceId();  // a random UUID
    static bool IsValidDeviceId(const std::string& id);
};

}  // namespace rc
