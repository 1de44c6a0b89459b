// Chats in a file, by a program that knows nothing but SQLite: what the chat store's work is measured beside.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DbKeyProvider.h"

// One row, from a chat as the server sends it.
struct BareChat {
    explicit BareChat(const Json::Value& chat)
        : channelCode(chat["channelCode"].asString()),
          chatCode(chat["chatCode"].asString()),
          sendUserId(chat["sendUserId"].asString()),
          contents(chat["contents"].asString()),
          sendDate(chat["sendDate"].asInt64()),
          additional(JsonToUtf8(chat["additional"])),
          chatType(chat["chatType"].asInt()),
          systemCommand(chat["systemCommand"].asString()),
          chatFont(chat["chatFont"].asString()),
          state(chat["state"].asInt()) {}

    std::string channelCode, chatCode, sendUserId, contents;
    int64_t sendDate;
    std::string additional;
    int chatType;
    std::string systemCommand, chatFont;
    int state;
};

class BareStore {
public:
    // With the chat store's key, tables, triggers and settings; or the tables and settings alone, which shows
    // what key and triggers cost.
    enum class File { LikeOurs, Plain };

    BareStore(const StoreLocation& location, File file) {
        { const CChatDB schema(location); }
        DbKeyProvider::GetInstance().OpenExisting(connection_, location.file);
        if (file == File::Plain) {
            connection_.ExecDml(
                "PRAGMA journal_mode = DELETE; PRAGMA rekey = ''; PRAGMA journal_mode = WAL;");
            for (const char* change : {"ai", "au", "ad"}) {
                connection_.ExecDml(std::string("DROP TRIGGER qzIndexDirty_chats_") + change);
            }
        }
        connection_.ExecDml("PRAGMA secure_delete = ON;");
        insert_ = Prepare(
            "INSERT INTO chats (channelCode, chatCode, sendUserId, contents, sendDate, additional, chatType, "
            "systemCommand, chatFont, state) VALUES (?,?,?,?,?,?,?,?,?,?)");
        newest_ = Prepare(
            "SELECT channelCode, chatCode, sendUserId, contents, sendDate, additional, chatType, "
            "systemCommand, chatFont, state, burnHard, burnRoom, burnExpire, burnSkew, burnRedacted FROM "
            "chats WHERE channelCode=? ORDER BY chatCode DESC LIMIT 50");
        scan_ = Prepare(
            "SELECT chatCode, contents, sendUserId, sendDate FROM chats WHERE channelCode=? ORDER BY "
            "chatCode DESC");
    }
    ~BareStore() {
        sqlite3_finalize(insert_);
        sqlite3_finalize(newest_);
        sqlite3_finalize(scan_);
    }

    // How long a commit waits for the disk: "FULL", as from the beginning, or "NORMAL".
    void SetSynchronous(const std::string& mode) { connection_.ExecDml("PRAGMA synchronous = " + mode); }

    void Insert(const std::vector<BareChat>& page) {
        sqlite3_exec(connection_.GetHandle(), "BEGIN IMMEDIATE", nullptr, nullptr, nullptr);
        for (const BareChat& chat : page) {
            BindText(insert_, 1, chat.channelCode);
            BindText(insert_, 2, chat.chatCode);
            BindText(insert_, 3, chat.sendUserId);
            BindText(insert_, 4, chat.contents);
            sqlite3_bind_int64(insert_, 5, chat.sendDate);
            BindText(insert_, 6, chat.additional);
            sqlite3_bind_int(insert_, 7, chat.chatType);
            BindText(insert_, 8, chat.systemCommand);
            BindText(insert_, 9, chat.chatFont);
            sqlite3_bind_int(insert_, 10, chat.state);
            sqlite3_step(insert_);
            sqlite3_reset(insert_);
        }
        sqlite3_exec(connection_.GetHandle(), "COMMIT", nullptr, nullptr, nullptr);
    }

    // The number of bytes read.
    int ReadNewest(std::string_view room) { return ReadRoom(newest_, room); }
    int ScanRoom(std::string_view room) { return ReadRoom(scan_, room); }

private:
    static int ReadRoom(sqlite3_stmt* query, std::string_view room) {
        int bytes = 0;
        BindText(query, 1, room);
        while (sqlite3_step(query) == SQLITE_ROW) {
            for (int column = 0; column < sqlite3_column_count(query); ++column) {
                sqlite3_column_text(query, column);
                bytes += sqlite3_column_bytes(query, column);
            }
        }
        sqlite3_reset(query);
        return bytes;
    }
    sqlite3_stmt* Prepare(const char* sql) {
        sqlite3_stmt* statement = nullptr;
        sqlite3_prepare_v2(connection_.GetHandle(), sql, -1, &statement, nullptr);
        return statement;
    }
    static void BindText(sqlite3_stmt* statement, int index, std::string_view text) {
        sqlite3_bind_text(statement, index, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
    }

    SqliteConnection connection_;
    sqlite3_stmt* insert_ = nullptr;
    sqlite3_stmt* newest_ = nullptr;
    sqlite3_stmt* scan_ = nullptr;
};
