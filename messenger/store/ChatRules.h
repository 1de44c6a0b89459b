// What several parts of the chat store have to agree on: the kinds of chats, what stands for a disappearing
// one, and which chats of a room its member may see. Any thread.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

class Database;

// Bits of `chatType`.
inline constexpr int64_t kChatSystem = 32;
inline constexpr int64_t kChatDate = 64;
inline constexpr int64_t kChatDisappearing = 32768;

// From the member "chatType": a number, or a name such as "TEXT".
int64_t ChatTypeFromJson(const Json::Value& chat);

constexpr bool IsDisappearingChat(int64_t chatType) {
    return chatType > 0 && (chatType & kChatDisappearing) != 0;
}

// Shown in place of a disappearing chat's contents.
inline constexpr char kBurnPlaceholderText[] = "🔥 자동 삭제 메시지";

// What the room list shows of a chat object. UTF-8.
std::string ChatPreviewText(const Json::Value& chat);

// Limits a query on `chats` to what the user may see: what was sent between joining and leaving a room, and
// everything in rooms without a row for the user. Append it to the WHERE clause; it has one placeholder, for
// the user's id, and an empty id sees everything.
inline constexpr char kMembershipWindowClause[] =
    " AND NOT EXISTS (SELECT 1 FROM channelMembers AS own WHERE own.channelCode = chats.channelCode AND "
    "own.userId = ?"
    " AND (COALESCE(chats.sendDate, -1) < COALESCE(own.registDate, 0)"
    " OR (COALESCE(own.unregistDate, 0) <> 0 AND chats.sendDate >= own.unregistDate)))";

// The same question for chats that are about to be written: one batch, one user, one look at each room.
class MembershipWindowCache {
public:
    MembershipWindowCache(Database& store, std::string userId) : store_(store), userId_(std::move(userId)) {}

    bool Admits(const std::string& channelCode, int64_t sendDate);

private:
    struct Window {
        int64_t registDate = 0;
        int64_t unregistDate = 0;
    };
    std::optional<Window> Read(const std::string& channelCode);

    Database& store_;
    const std::string userId_;
    std::unordered_map<std::string, std::optional<Window>> rooms_;
};
