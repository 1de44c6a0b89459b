#include "messenger/store/ChatJson.h"

#include "messenger/common/Json.h"
#include "messenger/store/StoreJson.h"

int64_t ChatTypeFromJson(const Json::Value& chat) {
    // "OFFICE" is a file too.
    static constexpr std::pair<std::string_view, int64_t> kNames[] = {
        {"NOT_DEF", 0},  {"TEXT", 1},        {"IMAGE", 2},  {"EMOTICON", 4},     {"FILE", 8},
        {"REPLY", 16},   {"SYSTEM", 32},     {"DATE", 64},  {"RTF", 128},        {"CLOB", 256},
        {"OFFICE", 520}, {"TRANSFER", 1024}, {"DRM", 2048}, {"IMPORTANT", 4096}, {"HTML", 8192},
        {"VOTE", 16384}, {"BURN", kChatBurn}};
    const Json::Value& type = JsonGetMember(chat, "chatType");
    if (type.isString()) {
        const std::string text = type.asString();
        for (const auto& [name, value] : kNames) {
            if (text == name) return value;
        }
    }
    return JsonValueToNumber(type);
}

std::string ChatPreviewText(const Json::Value& chat) {
    std::string contents = JsonTextMember(chat, "contents");
    if (!IsBurnChat(ChatTypeFromJson(chat)) || contents.empty()) return contents;
    return JsonNumberMember(chat, "state") == kChatDeleted ? "" : kBurnPlaceholderText;
}

std::string ChatCodeOfPin(const Json::Value& pin) {
    return pin.isString() ? pin.asString() : JsonTextMember(pin, "chatCode");
}

std::string ChannelCodeOfEvent(const Json::Value& event) {
    const std::string channelCode = JsonGetString(JsonGetMember(event, "channel"), "channelCode");
    return channelCode.empty() ? JsonTextMember(event, "channelCode") : channelCode;
}

MemberRow MemberRowFromJson(const Json::Value& member) {
    return {JsonNumberMember(member, "registDate"), JsonNumberMember(member, "unregistDate")};
}
