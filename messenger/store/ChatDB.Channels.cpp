// Room rows.

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJson.h"

std::string CChatDB::CarryOverLocalPins(std::string_view channelCode, std::string additional) {
    if (channelCode.empty() || additional.empty()) return additional;
    SqlStatement query = Prepare("SELECT additional FROM channels WHERE channelCode=?");
    if (!query.BindAll(channelCode).NextRow()) return additional;
    const Json::Value stored = ParseJsonObjectText(query.GetText(0));
    const Json::Value& pins = JsonGetMember(stored, "localPins");
    if (!pins.isArray() || pins.empty()) return additional;
    Json::Value merged = ParseJsonUtf8(additional);
    if (!merged.isObject() || merged.isMember("localPins")) return additional;
    merged["localPins"] = pins;
    return JsonToUtf8(merged);
}
