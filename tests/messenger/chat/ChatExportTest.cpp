#include "messenger/chat/ChatExport.h"

#include <QDateTime>
#include <QFile>
#include <QTemporaryDir>

#include "messenger/chat/ChatSummary.h"
#include "tests/messenger/chat/ChatFixture.h"

using testing::ElementsAre;

TEST(ChatSummary, IsThePlainTextOrWhatStandsForAFile) {
    for (const auto& [chat, summary] : std::vector<std::pair<std::string, std::string>>{
             {R"({"contents":"<p>a&amp;lt;b</p><b>c</b><br/>d &gt; e<br>"})", "a&lt;b\nc\nd > e"},
             {R"({"contents":"a<br"})", "a"},
             {R"({"contents":"<p></p>","chatType":8,"additional":{"fileName":"a.txt","name":"b"}})",
              "[파일: a.txt]"},
             {R"({"contents":"","chatType":8,"additional":{"name":"b"}})", "[파일: b]"},
             {R"({"contents":"","chatType":8})", "[파일]"},
             {R"({"contents":"","chatType":2})", "[사진]"},
             {R"({"contents":"<img src='x'>","chatType":1})", "[사진]"},
             {R"({"contents":"","chatType":1})", ""}}) {
        EXPECT_EQ(SummarizeChat(ParseJsonUtf8(chat)).summary, summary) << chat;
    }
}

TEST(ChatSummary, TellsWhatWasQuoted) {
    const auto quote = [](const std::string& attributes, const std::string& quoted) {
        Json::Value chat;
        chat["contents"] =
            "<div " + attributes + "><div class=\"q\">" + quoted + "</div><i></i></div></div>네";
        return SummarizeChat(chat);
    };
    const ChatSummary summary = quote(R"(data-quote-id="c1" data-quote-user="kim")", "<b>안녕</b>");
    EXPECT_EQ(summary.summary, "네");
    EXPECT_EQ(summary.quoteSummary, "안녕");
    EXPECT_EQ(summary.quoteId, "c1");
    EXPECT_EQ(summary.quoteUser, "kim");

    std::string longText, cut;
    for (int i = 0; i < 30; ++i) longText += "가";
    for (int i = 0; i < 26; ++i) cut += "가";  // 78 of 80 bytes: a character more would be half there
    EXPECT_EQ(quote(R"(data-quote-id="c1")", longText).quoteSummary, cut + "...");
    EXPECT_EQ(quote(std::string(200, ' ') + R"(data-quote-id="c1")", "안녕").summary, "안녕네");
}

class ExportChat : public ChatFixture {
protected:
    std::string Export(const std::string& userId = "me") {
        const QString path = folder.filePath("대화.txt");
        problem = WriteChatExport({.channelCode = "r", .title = "방", .userId = userId, .path = path});
        QFile file(path);
        return file.open(QFile::ReadOnly) ? file.readAll().toStdString() : "no file";
    }

    QTemporaryDir folder;
    QString problem;
};

TEST_F(ExportChat, WritesAllChatsByTheirTimes) {
    MakeRoom("r");
    Json::Value chats;
    const int64_t noon = QDateTime(QDate(2026, 10, 2), QTime(12, 0)).toMSecsSinceEpoch();
    for (int i = 0; i < 1201; ++i) {
        Json::Value& chat = chats[i];
        chat["channelCode"] = "r";
        chat["chatCode"] = "c" + std::to_string(10'000 + i);
        chat["sendUserId"] = i % 2 ? "me" : "kim";
        chat["contents"] = std::to_string(i);
        chat["sendDate"] = noon + (i == 1200 ? 24 * 3600 * 1000 : i);
    }
    chats[1200]["contents"] = R"(<div data-quote-id="c10000"><div>0</div><i></i></div></div>네)";
    chats[7]["chatType"] = 32768;
    Store().UpsertChatsJson(chats, "me");
    const std::string text = Export();
    EXPECT_EQ(problem, "");
    EXPECT_TRUE(text.starts_with("\xEF\xBB\xBF대화 내용 — 방\r\n내보낸 시각: "));
    EXPECT_NE(text.find("\r\n메시지 1200건\r\n\r\n═══════════ 2026년 10월 2일 (금) ═══════════\r\n\r\n"
                        "[12:00] kim: 0\r\n[12:00] me: 1\r\n"),
              std::string::npos);
    EXPECT_TRUE(
        text.ends_with("[12:00] me: 1199\r\n═══════════ 2026년 10월 3일 (토) ═══════════\r\n\r\n"
                       "[12:00] kim: 네\r\n        원본(kim): 0\r\n"))
        << text.substr(text.size() - 300);
}

TEST_F(ExportChat, LeavesTheOldFileWhenTheChatsCannotBeRead) {
    MakeRoom("r");
    const std::string old = Export();
    Store().Exec("DROP TABLE chats");
    EXPECT_EQ(Export(), old);
    EXPECT_EQ(problem, "ChatDB unavailable");
    EXPECT_EQ(WriteChatExport({.channelCode = "r", .path = "/no/such/folder/x.txt"}), "ChatDB unavailable");
}

TEST_F(ExportChat, NamesTheRoomThatItWants) {
    Ask(&CChatHandler::exportChat, "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Reject({"errorCode":-1,"errorMessage":"channelCode 누락"}))"));
}
