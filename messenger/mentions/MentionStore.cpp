#include "messenger/mentions/MentionStore.h"

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/mentions/ChatRules.h"
#include "messenger/mentions/MentionKeys.h"
#include "messenger/store/ChatDB.h"

namespace {

constexpr char kChat[] = "chat";
constexpr char kAll[] = "all";  // the token of a mention of everybody
constexpr size_t kSnippetLength = 120;

// Names one mention of the user; "u" when its own name can't stand in a list.
std::string ReadToken(const Json::Value& mention) {
    const std::string token = JsonGetString(mention, "tokenId");
    return token.empty() || token == kAll || token.find(',') != token.npos ? "u" : token;
}

std::set<std::string> ReadMentionTokens(const Json::Value& additional, const std::string& userId) {
    constexpr Json::ArrayIndex kMaxMentions = 50;
    const Json::Value& mention = JsonGetMember(additional, "mention");
    if (JsonGetInt(mention, "schemaVersion") != 1) return {};
    std::set<std::string> tokens;
    if (JsonGetBool(mention, "all")) tokens.insert(kAll);
    const Json::Value& list = JsonGetMember(mention, "mentions");
    for (Json::ArrayIndex index = 0; list.isArray() && index < std::min(list.size(), kMaxMentions); ++index) {
        const Json::Value& entry = list[index];
        if (JsonGetString(entry, "type") == "user" && JsonGetString(entry, "userId") == userId) {
            tokens.insert(ReadToken(entry));
        }
    }
    return tokens;
}

std::string JoinTokens(const std::set<std::string>& tokens) {
    std::string version;
    for (const std::string& token : tokens) version.append(version.empty() ? "" : ",").append(token);
    return version;
}

std::string MakeMentionSnippet(const std::string& contents) {
    const std::string text = StripHtmlTags(contents);
    const size_t length = Utf8PrefixLength(text, kSnippetLength);
    return length < text.size() ? text.substr(0, length) + "…" : text;
}

std::string AccessOf(const Json::Value& chat, const Json::Value& membership, const std::string& userId) {
    if (!chat.isObject() || !IsIndexableChat(chat)) return "deleted";
    return IsChatInMemberWindow(membership, chat, userId) ? "ok" : "inaccessible";
}

// The rows by their room.
std::map<std::string, Json::Value> MapByRoom(const Json::Value& rows) {
    std::map<std::string, Json::Value> byRoom;
    for (const Json::Value& row : rows) byRoom[JsonGetString(row, "channelCode")] = row;
    return byRoom;
}

Json::Value MakeOutcome(const char* member, const Json::Value& value, const char* reason = nullptr) {
    Json::Value outcome;
    outcome[member] = value;
    if (reason) outcome["reason"] = reason;
    return outcome;
}

}  // namespace

std::optional<CMentionStore::ChatRows> CMentionStore::LoadChats(const std::vector<ChatKey>& keys) {
    std::optional<Json::Value> rows = chats_.GetChatsByKeys(keys);
    if (!rows) return {};
    ChatRows chats = MapChats(std::move(*rows));
    for (const ChatKey& key : keys) chats.try_emplace(key);
    return chats;
}

CMentionStore::ChatRows CMentionStore::MapChats(Json::Value rows) {
    ChatRows chats;
    for (Json::Value& row : rows) {
        chats[{JsonGetString(row, "channelCode"), JsonGetString(row, "chatCode")}] = std::move(row);
    }
    return chats;
}

std::optional<CMentionStore::MembershipRows> CMentionStore::LoadMembershipWindows(
    const std::set<std::string>& channelCodes) {
    const std::optional<Json::Value> rows =
        chats_.GetMembershipWindows(userId_, {channelCodes.begin(), channelCodes.end()});
    if (!rows) return {};
    MembershipRows memberships = MapByRoom(*rows);
    for (const std::string& room : channelCodes) memberships.try_emplace(room);
    return memberships;
}

// ---- For the indexer

void CMentionStore::ProjectChat(const std::string& channelCode, const std::string& chatCode,
                                const Json::Value& chat, const Json::Value& membership) {
    const MentionKey key = {kChat, channelCode, chatCode};
    const std::string access = AccessOf(chat, membership, userId_);
    const std::string senderId = JsonGetString(chat, "sendUserId");
    std::set<std::string> tokens;
    if (access == "ok" && senderId != userId_) tokens = ReadMentionTokens(chat["additional"], userId_);

    // What the user has seen is nowhere else: it goes only with the chat, and stays while it isn't known yet
    // whether the user is in the room.
    if (access == "deleted" || (access == "inaccessible" && membership.isObject())) {
        assist_.DeleteMentionReview(key);
    }
    // Who is mentioned with everybody once more must look again.
    if (access == "ok" && !tokens.contains(kAll) && assist_.WithdrawReviewedToken(key, kAll) > 0) {
        hasChanged_ = true;
    }

    if (tokens.empty()) {
        if (assist_.DeleteMentionProjection(key) > 0) hasChanged_ = true;
        return;
    }
    const MentionProjection mention = {key, senderId, JsonGetInt64(chat, "sendDate"), JoinTokens(tokens)};
    if (assist_.GetMentionProjection(key) == mention) return;
    assist_.UpsertMentionProjection(mention);
    hasChanged_ = true;
}

CMentionStore::Rejudged CMentionStore::RejudgeRoom(const std::string& channelCode,
                                                   const Json::Value& membership, RoomRejudgeCursor& cursor,
                                                   size_t limit) {
    const std::optional<ChatRows> chats = LoadNextToRejudge(channelCode, cursor, limit);
    if (!chats) return Rejudged::Failed;
    if (chats->empty()) return Rejudged::All;
    const bool isStored = assist_.WriteBatch(CAssistDB::Disk::Wait, [&] {
        for (const auto& [key, chat] : *chats) ProjectChat(key.first, key.second, chat, membership);
    });
    return isStored ? Rejudged::Some : Rejudged::Failed;
}

// First the chats that mention anybody, then those that are known to have done so before.
std::optional<CMentionStore::ChatRows> CMentionStore::LoadNextToRejudge(const std::string& channelCode,
                                                                        RoomRejudgeCursor& cursor,
                                                                        size_t limit) {
    if (!cursor.pendingChatCodes) {
        auto rows = chats_.GetMentionChatsAfterRowid(channelCode, cursor.lastRowid, static_cast<int>(limit));
        if (!rows) return {};
        for (const Json::Value& row : *rows) {
            cursor.seenChatCodes.insert(JsonGetString(row, "chatCode"));
            cursor.lastRowid = JsonGetInt64(row, "rid");
        }
        if (!rows->empty()) return MapChats(std::move(*rows));

        cursor.pendingChatCodes = assist_.ListMentionSourceIds(kChat, channelCode);
        if (!cursor.pendingChatCodes) return {};
        std::erase_if(*cursor.pendingChatCodes,
                      [&](const std::string& code) { return cursor.seenChatCodes.contains(code); });
    }
    std::vector<ChatKey> keys;
    for (auto& pending = *cursor.pendingChatCodes; !pending.empty() && keys.size() < limit;) {
        keys.emplace_back(channelCode, std::move(pending.back()));
        pending.pop_back();
    }
    return LoadChats(keys);
}

// ---- For the pages' commands

int64_t CMentionStore::CountUnreviewed() {
    const std::vector<std::string> rooms = assist_.ListContainersWithUnreviewed();
    std::vector<MentionWindow> windows;
    for (const auto& [room, membership] :
         LoadMembershipWindows({rooms.begin(), rooms.end()}).value_or(MembershipRows())) {
        if (!IsActiveMember(membership)) continue;
        windows.push_back({room, std::max<int64_t>(0, JsonGetInt64(membership, "registDate"))});
    }
    return assist_.CountUnreviewedInWindows(windows);
}

Json::Value CMentionStore::List(const MentionFilter& filter, const std::optional<MentionCursorKey>& cursor,
                                int limit) {
    std::vector<ListedMention> mentions = assist_.QueryMentionPage(filter, cursor, limit + 1);
    const bool hasMore = mentions.size() > static_cast<size_t>(limit);
    if (hasMore) mentions.pop_back();

    std::vector<ChatKey> keys;
    std::set<std::string> rooms;
    for (const ListedMention& mention : mentions) {
        keys.emplace_back(mention.key.containerId, mention.key.sourceId);
        rooms.insert(mention.key.containerId);
    }
    ChatRows chats = LoadChats(keys).value_or(ChatRows());
    MembershipRows memberships = LoadMembershipWindows(rooms).value_or(MembershipRows());
    std::map<std::string, Json::Value> names =
        MapByRoom(chats_.GetChannelNames({rooms.begin(), rooms.end()}).value_or(Json::arrayValue));

    Json::Value page;
    page["items"] = Json::arrayValue;
    for (const ListedMention& mention : mentions) {
        const auto& [sourceType, room, chatCode] = mention.key;
        const Json::Value& chat = chats[{room, chatCode}];
        Json::Value& item = page["items"].append(MentionKeyToJson(mention.key));
        item["key"] = MentionKeyToJson(mention.key);
        item["channelCode"] = room;
        item["chatCode"] = chatCode;
        item["channelName"] = JsonGetString(names[room], "channelName");
        item["senderId"] = mention.senderId;
        item["eventTime"] = Json::Int64(mention.eventTime);
        item["version"] = mention.activeVersion;
        item["reviewed"] = mention.IsReviewed();
        item["isThread"] = false;
        item["access"] = AccessOf(chat, memberships[room], userId_);
        if (item["access"] == "ok") item["snippet"] = MakeMentionSnippet(JsonGetString(chat, "contents"));
    }
    const auto endOf = [](const ListedMention& last) {
        return EncodeMentionCursor({last.eventTime, last.key.containerId, last.key.sourceId});
    };
    page["nextCursor"] = hasMore && !mentions.empty() ? Json::Value(endOf(mentions.back())) : Json::Value();
    return page;
}

Json::Value CMentionStore::MarkReviewed(const MentionKey& key, const std::string& displayedVersion,
                                        int64_t reviewedAt) {
    const std::optional<MentionProjection> mention = assist_.GetMentionProjection(key);
    if (!mention) return MakeOutcome("applied", false, "notFound");
    if (mention->activeVersion != displayedVersion) {
        Json::Value outcome = MakeOutcome("applied", false, "versionChanged");
        outcome["version"] = mention->activeVersion;
        return outcome;
    }
    if (!assist_.UpsertMentionReview(key, displayedVersion, reviewedAt)) {
        return MakeOutcome("applied", false, "writeFailed");
    }
    Json::Value outcome = MakeOutcome("applied", true);
    outcome["version"] = displayedVersion;
    return outcome;
}

int CMentionStore::MarkAllReviewed(const MentionFilter& filter, const MentionCursorKey& upTo,
                                   int64_t reviewedAt) {
    std::vector<MentionProjection> mentions;
    const bool isStored = assist_.WriteBatch(CAssistDB::Disk::Wait, [&] {
        mentions = assist_.ListUnreviewedUpTo(filter, upTo);
        for (const MentionProjection& mention : mentions) {
            assist_.UpsertMentionReview(mention.key, mention.activeVersion, reviewedAt);
        }
    });
    return isStored ? static_cast<int>(mentions.size()) : 0;
}

Json::Value CMentionStore::OpenSource(const MentionKey& key) {
    const auto& [sourceType, room, chatCode] = key;
    if (sourceType != kChat) return MakeOutcome("status", "failed", "unsupportedSource");
    const Json::Value membership = LoadMembershipWindows({room}).value_or(MembershipRows())[room];
    if (!IsActiveMember(membership)) return MakeOutcome("status", "inaccessible");

    const Json::Value chat = LoadChats({{room, chatCode}}).value_or(ChatRows())[{room, chatCode}];
    if (chat.isObject() && !IsChatAccessible(chat, membership, userId_)) {
        return MakeOutcome("status", "inaccessible");
    }
    Json::Value outcome = MakeOutcome("status", chat.isObject() ? "opened" : "offlineMissing");
    outcome["channelCode"] = room;
    outcome["chatCode"] = chatCode;
    if (!chat.isObject()) return outcome;

    const std::optional<MentionProjection> mention = assist_.GetMentionProjection(key);
    outcome["sendDate"] = chat["sendDate"];
    outcome["version"] = mention ? Json::Value(mention->activeVersion) : Json::Value();
    Json::Value& target = outcome["navigationTarget"];
    target["type"] = kChat;
    target["channelCode"] = room;
    target["chatCode"] = chatCode;
    return outcome;
}
