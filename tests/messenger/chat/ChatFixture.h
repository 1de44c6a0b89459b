// The chats of the user "me", who is signed in: real stores, and the servers in the test's hands. What pages
// hear stands in one row (TakeHeard()), events without their frame: "SendChatEvent {...}".
#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "messenger/chat/ChatHandler.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/messenger/store/DbJobs.h"
#include "tests/messenger/store/StoreTools.h"

class ChatFixture : public HandlerFixture {
protected:
    ChatFixture() {
        Join(channels);
        Join(chats);
        OpenStores("me");
        servers.SignIn("me");
    }

    // A room as the pages and the store know it, without a chat.
    void MakeRoom(const std::string& code, const std::string& type = "GROUP") {
        const Json::Value room = ParseJsonUtf8(R"({"channelCode":")" + code + R"(","channelType":")" + type +
                                               R"(","channelName":"방","members":[{"userId":"me"}]})");
        channelCache.Merge(QString::fromStdString(code), room);
        Store().UpsertChannelJson(ParseJsonUtf8("[" + JsonToUtf8(room) + "]"));
        Store().AddMember(code, "me", 1);
        Store().AddMember(code, "kim", 1);
    }

    // Requests of a page, whose callback id is 1. Everything that they set off has happened, but for the
    // servers' answers.
    using Command = void (CChatHandler::*)(const JsRequestContext&, const Json::Value&);
    void Ask(Command command, const std::string& request, const QString& action = {}) {
        (chats.*command)({.callbackId = "1", .action = action}, ParseJsonUtf8(request));
        SettleDbJobs();
    }
    bool Push(int code, const std::string& body) {
        const bool isApplied = chats.OnPush(code, ParseJsonUtf8(body));
        SettleDbJobs();
        return isApplied;
    }

    static CChatDB& Store() { return *DBMgr::GetInstance().Get<CChatDB>(); }
    static std::string StoredChats() { return SelectValues(Store(), "chatCode || '=' || contents", "chats"); }
    // Last chat and badge, as the cache and the store have them.
    std::string CachedRoom(const std::string& code) {
        const Json::Value* room = channelCache.Find(QString::fromStdString(code));
        return room ? Describe(*room) : "none";
    }
    static std::string StoredRoom(const std::string& code) { return Describe(Store().GetChannelJson(code)); }

    CUserDirectory directory;
    CChannelCache channelCache;
    CSyncSeqEngine engine{servers.router};
    CChannelSyncHandler channels{channelCache};
    CChatHandler chats{channelCache, directory, channels, engine, servers.httpClient};

private:
    static std::string Describe(const Json::Value& room) {
        return JsonGetString(room, "lastChatContents") + " @" +
               std::to_string(JsonGetInt64(room, "lastChatDate")) + " unread " +
               std::to_string(JsonGetInt(room, "unreadCount"));
    }
};
