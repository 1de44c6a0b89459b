// What the screens' ends of the method channels have in common: how they call the runner, and how they read
// what it sends.
#pragma once

#include <QString>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "remote/app/core/FileLog.h"
#include "remote/common/MethodChannel.h"

namespace rc {

// Nobody waits for the answer: when the runner can't do it, that stands in the log. UI thread.
void Tell(MethodChannel::End& channel, Logger logger, const std::string& method,
          rcjson::Value arguments = {});

// ---- Members of an object. Any thread

QString ReadText(const rcjson::Value& object, std::string_view key);

// Fractions are cut off. Nothing when there is no number.
std::optional<int64_t> ReadNumber(const rcjson::Value& object, std::string_view key);

}  // namespace rc
