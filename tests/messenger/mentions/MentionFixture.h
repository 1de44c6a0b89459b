// Chats and notes of the user "me", who is signed in: real stores with a real index, and pages that ask.
#pragma once

#include <gmock/gmock.h>

#include <string>

#include "messenger/mentions/MentionHandler.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/page/HandlerFixture.h"

class MentionFixture : public HandlerFixture {
protected:
    MentionFixture() {
        Join(handler);
        OpenStores("me");
        servers.SignIn("me");
        MakeRoom("R1", R"("channelName":"개발 회의")");
    }

    static CAssistDB& Assist() { return *DBMgr::GetInstance().Get<CAssistDB>(); }
    static CChatDB& Chats() { return *DBMgr::GetInstance().Get<CChatDB>(); }
    static CMessageDB& Notes() { return *DBMgr::GetInstance().Get<CMessageDB>(); }

    // A room of the user's; `members` are those of its JSON object.
    void MakeRoom(const std::string& code, const std::string& members) {
        channelCache.Merge(QString::fromStdString(code),
                           ParseJsonUtf8(R"({"channelCode":")" + code + "\"," + members + "}"));
        Chats().AddMember(code, "me", 1);
    }

    // From "lee" unless `members` says otherwise. Its code is its time.
    static void AddChat(const std::string& room, int time, const std::string& contents,
                        const std::string& members = R"("chatType":1)") {
        Json::Value chat = ParseJsonUtf8(R"({"sendUserId":"lee",)" + members + "}");
        chat["channelCode"] = room;
        chat["chatCode"] = std::to_string(time);
        chat["sendDate"] = time;
        chat["contents"] = contents;
        Json::Value chats;
        chats.append(chat);
        EXPECT_TRUE(Chats().RunAtomically([&] { return Chats().UpsertChatsJson(chats, "me") == 1; }));
    }
    static void MentionMe(int time, const std::string& token = "t1") {
        AddChat("R1", time, "@me 확인 바랍니다",
                R"("chatType":1,"additional":{"mention":{"schemaVersion":1,"mentions":[{"type":"user",)"
                R"("userId":"me","tokenId":")" +
                    token + R"("}]}})");
    }
    static void AddNote(const std::string& code, int time, const std::string& title,
                        const std::string& contents) {
        Json::Value note;
        note["messageCode"] = code;
        note["sendUserId"] = "lee";
        note["sendDate"] = time;
        note["title"] = title;
        note["contents"] = contents;
        EXPECT_TRUE(Notes().UpsertMessageJson(note, MessageRole::Receive));
    }

    // The connection begins, and everything is indexed.
    void LogIn() {
        handler.OnLoggedIn();
        Wait(std::chrono::seconds(3));
    }

    // What a page hears of its question, and what all hear meanwhile.
    using Question = void (CMentionHandler::*)(const JsRequestContext&, const Json::Value&);
    Json::Value Ask(Question question, const std::string& request = "{}") {
        (handler.*question)({.callbackId = "1"}, ParseJsonUtf8(request));
        SettleDbJobs();
        const QStringList heard = bridge.TakeHeard();
        events = heard.filter("event ");
        const QStringList answers = heard.filter("_1");
        EXPECT_EQ(answers.size(), 1);
        return ParseJsonText(answers.value(0).section('(', 1).chopped(1));
    }

    QStringList events;
    CUserDirectory directory;
    CChannelCache channelCache;
    CMentionHandler handler{directory, channelCache};
};
