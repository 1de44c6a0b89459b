#include "messenger/directory/AwaySetting.h"

#include "messenger/common/Config.h"
#include "messenger/common/Json.h"
#include "platform/Numbers.h"

namespace {

constexpr int kUsualMinutes = 10;

int GetServerMinutes() {
    const QString minutes = GetConfig("quorvel.presence.away.minutes");
    return minutes.isEmpty() ? kUsualMinutes : ParseIntOrZero(minutes);
}

int OrUsual(int minutes) {
    return minutes >= 1 ? minutes : kUsualMinutes;
}

}  // namespace

int GetAwayMinutes() {
    const Json::Value setting = ParseJsonText(GetConfig(kAwaySetting));
    if (!setting.isObject()) return GetServerMinutes();
    return JsonGetBool(setting, "enabled") ? OrUsual(JsonGetInt(setting, "idleMinutes")) : 0;
}

Json::Value BuildAwaySetting() {
    Json::Value setting = ParseJsonText(GetConfig(kAwaySetting));
    if (setting.isObject()) return setting;
    const int minutes = GetServerMinutes();
    setting = Json::objectValue;
    setting["enabled"] = minutes > 0;
    setting["idleMinutes"] = OrUsual(minutes);
    return setting;
}
