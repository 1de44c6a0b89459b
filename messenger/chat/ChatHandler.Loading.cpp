// The pages' windows into a room's history. Jobs on the Chat lane read them, so that a page finds whatever
// came before it asked.

#include <algorithm>
#include <limits>

#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"
#include "platform/Clock.h"

namespace {

// Rooms that only a page knows have such codes.
bool IsPagesOwnRoom(const std::string& channelCode) {
    return channelCode.starts_with("__");
}

// Every query asks for one row more than the page gets: that one tells whether there is more.
bool CutTo(int limit, Json::Value& rows) {
    const bool hasMore = rows.size() > static_cast<Json::ArrayIndex>(limit);
    if (hasMore) rows.resize(limit);
    return hasMore;
}

// A stretch of a room's history, oldest first.
struct ChatWindow {
    Json::Value chats = Json::arrayValue;
    bool hasMoreBefore = false;
    bool hasMoreAfter = false;
};

// A room as this user may see it. What is read of it has no value when a query has failed.
struct Room {
    std::string channelCode;
    std::string userId;
};

// The newest chats, when no chat is given.
std::optional<ChatWindow> ReadBefore(CChatDB& store, const Room& room, const std::string& chatCode,
                                     int limit) {
    auto rows = store.GetChatsJson(room.channelCode, limit + 1, room.userId, chatCode);
    if (!rows) return {};
    ChatWindow window;
    window.hasMoreBefore = CutTo(limit, *rows);
    for (Json::ArrayIndex row = rows->size(); row-- > 0;) window.chats.append(std::move((*rows)[row]));
    return window;
}

std::optional<ChatWindow> ReadAfter(CChatDB& store, const Room& room, const std::string& chatCode, int limit,
                                    CChatDB::Anchor anchor) {
    auto rows = store.GetChatsAfterJson(room.channelCode, chatCode, limit + 1, room.userId, anchor);
    if (!rows) return {};
    ChatWindow window;
    window.hasMoreAfter = CutTo(limit, *rows);
    window.chats = std::move(*rows);
    return window;
}

// With the chat itself, which `limitFrom` counts. Empty when it isn't there.
std::optional<ChatWindow> ReadAround(CChatDB& store, const Room& room, const std::string& chatCode,
                                     int limitBefore, int limitFrom) {
    auto window = ReadBefore(store, room, chatCode, limitBefore);
    auto newer = ReadAfter(store, room, chatCode, limitFrom, CChatDB::Anchor::Included);
    if (!window || !newer) return {};
    if (newer->chats.empty() || newer->chats[0]["chatCode"] != chatCode) return ChatWindow();
    for (Json::Value& chat : newer->chats) window->chats.append(std::move(chat));
    window->hasMoreAfter = newer->hasMoreAfter;
    return window;
}

Json::Value MakeChatCursor(const Json::Value& chat) {
    Json::Value cursor;
    cursor["sendDate"] = Json::Int64(JsonGetInt64(chat, "sendDate"));
    cursor["chatCode"] = JsonGetString(chat, "chatCode");
    return cursor;
}

// The chats, and how a page goes on from here.
enum class Onwards { Before, After, Both };
Json::Value DescribeWindow(const ChatWindow& window, Onwards onwards) {
    const Json::Value& chats = window.chats;
    Json::Value answer = SuccessAnswer();
    answer["chats"] = chats;
    if (onwards != Onwards::After) {
        answer["hasMoreBefore"] = window.hasMoreBefore;
        if (!chats.empty()) answer["beforeCursor"] = MakeChatCursor(chats[0]);
    }
    if (onwards != Onwards::Before) {
        answer["hasMoreAfter"] = window.hasMoreAfter;
        if (!chats.empty()) answer["afterCursor"] = MakeChatCursor(chats[chats.size() - 1]);
    }
    return answer;
}

// Where the user goes on reading.
Json::Value DescribeEntry(const Room& room, const CChatDB::EntryAnchor& anchor, const ChatWindow& window) {
    Json::Value answer = DescribeWindow(window, Onwards::Both);
    answer["channelCode"] = room.channelCode;
    answer["readOffsetDate"] = Json::Int64(anchor.readOffset);
    answer["historyIncomplete"] = false;
    const bool hasUnread = !anchor.chatCode.empty() && !window.chats.empty();
    answer["anchorChatCode"] = hasUnread ? Json::Value(anchor.chatCode) : Json::Value();
    return answer;
}

int ClampWindowLimit(const Json::Value& request, const char* member, int usual) {
    const int limit = JsonGetInt(request, member);
    return limit <= 0 ? usual : std::min(limit, 500);
}

}  // namespace

// ---- Newest first

struct CChatHandler::ChatListQuery {
    QString logTag;
    std::string channelCode;
    int limit = 0;
    std::string beforeChatCode = {};
    int64_t beforeDate = 0;
    int64_t startTick = TickMs();

    bool IsFirstPage() const { return beforeChatCode.empty() && beforeDate == 0; }
    void Log(const QString& text) const {
        DebugLog(logTag + " " + text + " ch=" + QString::fromStdString(channelCode));
    }
};

void CChatHandler::getChatList(const JsRequestContext& context, const Json::Value& request) {
    const int limit = JsonGetInt(request, "limit");
    const ChatListQuery query{.logTag = "[ChatLoad] getChatList",
                              .channelCode = JsonGetString(request, "channelCode"),
                              .limit = limit <= 0 ? 50 : std::min(limit, std::numeric_limits<int>::max() - 1),
                              .beforeChatCode = JsonGetString(request, "beforeChatCode"),
                              .beforeDate = JsonGetInt64(request, "beforeDate")};
    if (query.channelCode.empty()) {
        return Refuse(context, -1, "channelCode 누락");
    }
    ReadChatList(context, query);
}

void CChatHandler::peekChatList(const JsRequestContext& context, const Json::Value& request) {
    const int limit = JsonGetInt(request, "limit");
    const ChatListQuery query{.logTag = "[ChatPeek] peekChatList",
                              .channelCode = JsonGetString(request, "channelCode"),
                              .limit = limit < 1 || limit > 20 ? 20 : limit};
    if (!query.channelCode.empty() && !IsPagesOwnRoom(query.channelCode)) return ReadChatList(context, query);
    Json::Value nothing = SuccessAnswer();
    nothing["chats"] = Json::arrayValue;
    nothing["hasMore"] = false;
    Answer(context, nothing);
}

void CChatHandler::ReadChatList(const JsRequestContext& context, const ChatListQuery& query) {
    const std::string userId = GetOwnUserId().toStdString();
    if (!DBMgr::GetInstance().Get<CChatDB>() || userId.empty()) {
        query.Log("SYNCING-REJECT: DB 미초기화");
        return RefuseChatSyncNotReady(context);
    }
    query.Log(QString("req limit=%1 beforeDate=%2 beforeChatCode=%3")
                  .arg(query.limit)
                  .arg(query.beforeDate)
                  .arg(QString::fromStdString(query.beforeChatCode)));
    AskStore<CChatDB>(
        GetSession(),
        [query, userId](CChatDB& store) {
            return store.GetChatsJson(query.channelCode, query.limit + 1, userId, query.beforeChatCode,
                                      query.beforeDate);
        },
        [=, this](std::optional<Json::Value> chats) { AnswerChatList(context, query, std::move(chats)); });
}

void CChatHandler::AnswerChatList(const JsRequestContext& context, const ChatListQuery& query,
                                  std::optional<Json::Value> chats) {
    if (!chats) {
        query.Log("FAIL-REJECT: 로컬 조회 실패");
        return Refuse(context, -1, "local chat query failed");
    }
    if (chats->empty() && query.IsFirstPage()) {
        const Json::Value* channel = channelCache_.Find(QString::fromStdString(query.channelCode));
        if (channelCache_.IsChatSyncing()) {
            query.Log("SYNCING-REJECT: sync 진행 중 0건");
            return RefuseChatSyncNotReady(context);
        }
        if (channelCache_.IsChatSyncIncomplete() && channel && JsonGetInt64(*channel, "lastChatDate") > 0) {
            query.Log("FAILSYNC-REJECT: 실패 종결 후 0건 (lastChat 존재)");
            return Refuse(context, -1, "chat sync failed");
        }
    }
    Json::Value answer = SuccessAnswer();
    answer["hasMore"] = CutTo(query.limit, *chats);
    AttachSenderNames(*chats);
    query.Log(QString("resp count=%1 hasMore=%2 %3ms")
                  .arg(chats->size())
                  .arg(answer["hasMore"].asInt())
                  .arg(TickMs() - query.startTick));
    answer["chats"] = std::move(*chats);
    Answer(context, answer);
}

void CChatHandler::RefuseChatSyncNotReady(const JsRequestContext& context) {
    Json::Value error = ErrorAnswer(1, "chat sync not completed");
    error["domain"] = "chat";
    bridge_->Reject(context, error);
}

// ---- Oldest first

void CChatHandler::getChatAround(const JsRequestContext& context, const Json::Value& request) {
    const Room room{JsonGetString(request, "channelCode"), GetOwnUserId().toStdString()};
    const std::string chatCode = JsonGetString(request, "chatCode");
    if (room.channelCode.empty() || chatCode.empty()) {
        return Refuse(context, -1, "missing channelCode or chatCode");
    }
    const int before = ClampWindowLimit(request, "before", 25);
    const int after = ClampWindowLimit(request, "after", 25);
    AnswerWindow(context, [=](CChatDB& store) -> std::optional<Json::Value> {
        const auto window = ReadAround(store, room, chatCode, before, after + 1);
        if (!window) return {};
        Json::Value answer = DescribeWindow(*window, Onwards::Both);
        answer["channelCode"] = room.channelCode;
        answer["found"] = !window->chats.empty();
        return answer;
    });
}

void CChatHandler::getChatEntryWindow(const JsRequestContext& context, const Json::Value& request) {
    const Room room{JsonGetString(request, "channelCode"), GetOwnUserId().toStdString()};
    if (room.channelCode.empty()) {
        return Refuse(context, -1, "missing channelCode");
    }
    if (IsPagesOwnRoom(room.channelCode)) {
        return Answer(context, DescribeEntry(room, {}, {}));
    }
    const int before = ClampWindowLimit(request, "beforeLimit", 20);
    const int after = ClampWindowLimit(request, "afterLimit", 50);
    AnswerWindow(context, [=](CChatDB& store) -> std::optional<Json::Value> {
        const auto anchor = store.GetEntryAnchor(room.channelCode, room.userId);
        if (!anchor) return {};
        const auto window = anchor->chatCode.empty()
                                ? ReadBefore(store, room, {}, after)
                                : ReadAround(store, room, anchor->chatCode, before, after);
        if (!window) return {};
        return DescribeEntry(room, *anchor, *window);
    });
}

void CChatHandler::getChatWindowBefore(const JsRequestContext& context, const Json::Value& request) {
    const Room room{JsonGetString(request, "channelCode"), GetOwnUserId().toStdString()};
    const std::string cursor = JsonGetString(request, "beforeChatCode");
    if (room.channelCode.empty() || cursor.empty()) {
        return Refuse(context, -1, "missing channelCode or cursor");
    }
    const int limit = ClampWindowLimit(request, "limit", 50);
    AnswerWindow(context, [=](CChatDB& store) -> std::optional<Json::Value> {
        const auto window = ReadBefore(store, room, cursor, limit);
        if (!window) return {};
        return DescribeWindow(*window, Onwards::Before);
    });
}

void CChatHandler::getChatWindowAfter(const JsRequestContext& context, const Json::Value& request) {
    const Room room{JsonGetString(request, "channelCode"), GetOwnUserId().toStdString()};
    const std::string cursor = JsonGetString(request, "afterChatCode");
    if (room.channelCode.empty() || cursor.empty()) {
        return Refuse(context, -1, "missing channelCode or cursor");
    }
    const int limit = ClampWindowLimit(request, "limit", 50);
    AnswerWindow(context, [=](CChatDB& store) -> std::optional<Json::Value> {
        const auto window = ReadAfter(store, room, cursor, limit, CChatDB::Anchor::Excluded);
        if (!window) return {};
        return DescribeWindow(*window, Onwards::After);
    });
}

void CChatHandler::AnswerWindow(const JsRequestContext& context,
                                std::function<std::optional<Json::Value>(CChatDB& store)> read) {
    struct Reading {
        bool isStoreOpen = false;
        std::optional<Json::Value> answer = {};
    };
    AskStore<CChatDB>(
        GetSession(),
        [read = std::move(read)](CChatDB& store) {
            return Reading{true, read(store)};
        },
        [=, this](Reading reading) {
            if (!reading.isStoreOpen) return Refuse(context, -2, "db not ready");
            if (!reading.answer) return Refuse(context, -2, "local chat query failed");
            AttachSenderNames((*reading.answer)["chats"]);
            Answer(context, *reading.answer);
        });
}
