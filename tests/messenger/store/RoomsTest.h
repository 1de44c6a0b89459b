// A chat store of the signed-in user "kim", with short ways to put rooms, members and chats into it and to
// see them.
#pragma once

#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "platform/ManualClock.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

constexpr int64_t kNow = 1'800'000'000'000;

class RoomsTest : public testing::Test {
protected:
    void AddRoom(const char* code, const char* type) {
        store->ExecBound(
            "INSERT INTO channels (channelCode, channelType, lastChatDate, lastChatContents, unreadCount, "
            "additional, pinnedDate) VALUES (?, ?, 300, 'last', 2, '{}', 5)",
            code, type);
    }
    void AddChat(const char* room, int64_t sendDate, const char* sender = "lee", int chatType = 1,
                 int state = 0) {
        store->ExecBound(
            "INSERT INTO chats (channelCode, chatCode, sendDate, sendUserId, contents, chatType, state) "
            "VALUES (?1, ?2, ?2, ?3, 'text of ' || ?2, ?4, ?5)",
            room, sendDate, sender, chatType, state);
    }
    void SetMember(const char* room, const char* user, int64_t registDate, int64_t unregistDate) {
        PutMember(*store, room, user, registDate, unregistDate);
    }
    std::optional<MemberRow> Member(const char* room, const char* user) {
        return store->GetMemberWindow(room, user).value().member;
    }
    void BreakWrites(const std::string& table, const std::string& change) {
        ::BreakWrites(*store, table, change);
    }
    void MendWrites() { ::MendWrites(*store); }
    std::string Select(const std::string& column, const std::string& from) {
        return SelectValues(*store, column, from);
    }

    ManualClock clock{kNow};
    TemporaryStore<CChatDB> store;
};
