#include "messenger/store/ChatRules.h"

#include "messenger/common/Json.h"
#include "messenger/store/Database.h"
#include "messenger/store/StoredJson.h"

int64_t ChatTypeFromJson(const Json::Value& chat) {
    static const std::unordered_map<std::string, int64_t> kNames = {
        {"NOT_DEF", 0},     {"TEXT", 1},     {"IMAGE", 2},
        {"EMOTICON", 4},    {"FILE", 8},     {"REPLY", 16},
        {"SYSTEM", 32},     {"DATE", 64},    {"RTF", 128},
        {"CLOB", 256},      {"OFFICE", 520},  // 512 and the bit of FILE
        {"TRANSFER", 1024}, {"DRM", 2048},   {"IMPORTANT", 4096},
        {"HTML", 8192},     {"VOTE", 16384}, {"BURN", kChatDisappearing}};
    const Json::Value& type = JsonGetMember(chat, "chatType");
    if (type.isString()) {
        if (const auto name = kNames.find(type.asString()); name != kNames.end()) return name->second;
    }
    return JsonValueToInt64(type);
}

std::string ChatPreviewText(const Json::Value& chat) {
    std::string contents = JsonReadText(chat, "contents");
    if (!IsDisappearingChat(ChatTypeFromJson(chat))) return contents;
    return contents.empty() || JsonReadInt64(chat, "state") == -1 ? "" : kBurnPlaceholderText;
}

bool MembershipWindowCache::Admits(const std::string& channelCode, int64_t sendDate) {
    if (userId_.empty() || channelCode.empty()) return true;
    auto room = rooms_.find(channelCode);
    if (room == rooms_.end()) room = rooms_.emplace(channelCode, Read(channelCode)).first;
    const std::optional<Window>& window = room->second;
    return !window ||
           (sendDate >= window->registDate && (window->unregistDate <= 0 || sendDate < window->unregistDate));
}

std::optional<MembershipWindowCache::Window> MembershipWindowCache::Read(const std::string& channelCode) {
    SqlStatement statement = store_.PrepareQuery(
        "SELECT registDate, unregistDate FROM channelMembers WHERE channelCode=? AND userId=? LIMIT 1");
    statement.BindAll(channelCode, userId_);
    if (!statement.NextRow()) return std::nullopt;
    return Window{statement.GetInt64(0), statement.GetInt64(1)};
}
