#include "remote/app/core/ChannelCalls.h"

#include <algorithm>
#include <utility>

namespace rc {

void Tell(MethodChannel::End& channel, Logger logger, const std::string& method, rcjson::Value arguments) {
    channel.Invoke(method, std::move(arguments), [logger, method](const MethodAnswer& answer) {
        if (!answer.IsValue()) Log(logger, LogLevel::Error, method + " 실패", answer.message);
    });
}

QString ReadText(const rcjson::Value& object, std::string_view key) {
    return QString::fromStdString(object.GetString(key));
}

std::optional<int64_t> ReadNumber(const rcjson::Value& object, std::string_view key) {
    constexpr double kMax = 1LL << 53;
    const rcjson::Value* value = object.Find(key);
    if (!value || value->GetKind() != rcjson::Kind::Number) return {};
    return static_cast<int64_t>(std::clamp(value->AsDouble(), -kMax, kMax));
}

}  // namespace rc
