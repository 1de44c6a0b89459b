#include <QDir>

#include "messenger/page/FileFolders.h"
#include "tests/messenger/files/UploadFixture.h"

using ::testing::HasSubstr;

namespace {

class UploadChunks : public UploadFixture {
protected:
    ~UploadChunks() override { QDir(GetAppTempFolder()).removeRecursively(); }

    using Command = void (CUploadChunkHandler::*)(const JsRequestContext&, const Json::Value&);
    std::string Hear(Command command, const std::string& request, WindowId window = kMainWindow) {
        (chunks.*command)({.sourceWindow = window, .callbackId = "1"}, ParseJsonUtf8(request));
        SettleDbJobs();
        return TakeHeard().back();
    }

    // The transfer's id.
    std::string Begin(int64_t size, WindowId window = kMainWindow) {
        const std::string answer =
            Hear(&CUploadChunkHandler::uploadChunkBegin,
                 R"({"target":"chat","chunkSize":1,"fileSize":)" + std::to_string(size) + "}", window);
        return answer.starts_with("_1Resolve") ? answer.substr(answer.find("Id\":") + 5, 36) : "";
    }
    std::string Send(const std::string& transfer, int64_t index, const std::string& bytes,
                     int64_t offset = -1) {
        Json::Value part;
        part["transferId"] = transfer;
        part["index"] = index;
        part["offset"] = offset < 0 ? index * kChunk : offset;
        part["size"] = static_cast<int64_t>(bytes.size());
        part["base64"] = QByteArray::fromStdString(bytes).toBase64().toStdString();
        return Hear(&CUploadChunkHandler::uploadChunkPart, JsonToUtf8(part));
    }
    std::string Commit(const std::string& transfer, int64_t size, int64_t count) {
        return Hear(&CUploadChunkHandler::uploadChunkCommit,
                    R"({"transferId":")" + transfer + R"(","fileSize":)" + std::to_string(size) +
                        R"(,"totalChunks":)" + std::to_string(count) + "}");
    }

    static QStringList LeftFiles() { return QDir(GetAppTempFolder()).entryList(QDir::Files); }

    static constexpr int64_t kChunk = 65536;  // the smallest
};

TEST_F(UploadChunks, BecomeAFileThatBelongsToWhoeverTakesIt) {
    for (const int64_t size : {int64_t{0}, int64_t{5}, kChunk, kChunk + 1, 3 * kChunk}) {
        const std::string content(size, 'x');
        const std::string transfer = Begin(size);
        const int64_t count = std::max<int64_t>(1, (size + kChunk - 1) / kChunk);
        for (int64_t index = 0; index < count; ++index) {
            EXPECT_THAT(Send(transfer, index, content.substr(index * kChunk, kChunk)),
                        HasSubstr("_1Resolve"));
        }
        const std::string answer = Commit(transfer, size, count);
        EXPECT_EQ(Commit(transfer, size, count), answer);
        const QString path = LeftFiles().value(0).prepend(GetAppTempFolder() + "/");
        EXPECT_THAT(answer, HasSubstr(path.toStdString()));
        EXPECT_TRUE(chunkStore.Consume(path));
        EXPECT_FALSE(chunkStore.Consume(path));
        chunks.Reset();
        SettleDbJobs();
        EXPECT_EQ(Read(path), content);
        QFile::remove(path);
    }
}

TEST_F(UploadChunks, JoinTheReceivedFilesAlsoWhenTheyAreSentAtTheSecondTry) {
    const std::string transfer = Begin(2);
    Send(transfer, 0, "hi");
    Commit(transfer, 2, 1);
    const std::string path = (GetAppTempFolder() + "/" + LeftFiles().value(0)).toStdString();
    for (const int status : {0, 200}) {
        Ask(&CFileHandler::uploadFile, R"({"fileName":"x.txt","nativeTempId":")" + path + "\"}");
        AnswerFile(status ? R"({"fileId":"9"})" : "", status);
    }
    EXPECT_THAT(TakeHeard().back(), HasSubstr("/x.txt\""));
    EXPECT_TRUE(LeftFiles().isEmpty());
}

TEST_F(UploadChunks, ComeInOrderAndWhole) {
    const std::string transfer = Begin(2 * kChunk + 1);
    const std::string chunk(kChunk, 'a');
    EXPECT_THAT(Send(transfer, 1, chunk),
                HasSubstr(R"("errorCode":-4,"errorMessage":"unexpected index","exp)"));
    EXPECT_THAT(Send(transfer, 0, "short"), HasSubstr("want 0/65536, got 0/5"));
    EXPECT_THAT(Send(transfer, 0, chunk, 7), HasSubstr("want 0/65536, got 7/65536"));
    EXPECT_THAT(Hear(&CUploadChunkHandler::uploadChunkPart,
                     R"({"index":0,"offset":0,"size":65536,"base64":"$","transferId":")" + transfer + "\"}"),
                HasSubstr("base64 decode failed"));
    EXPECT_THAT(Send(transfer, 0, chunk), HasSubstr("\"received\":65536"));
    EXPECT_THAT(Send(transfer, 1, chunk), HasSubstr("\"received\":131072"));
    EXPECT_THAT(Send(transfer, 0, chunk), HasSubstr("\"received\":131072")) << "once more";
    EXPECT_THAT(Send(transfer, 3, chunk), HasSubstr("index out of range"));
    EXPECT_THAT(Commit(transfer, 2 * kChunk + 1, 3), HasSubstr("chunk size mismatch"));
    EXPECT_THAT(Commit(transfer, 2 * kChunk + 1, 3), HasSubstr("unknown transferId"));
    EXPECT_EQ(LeftFiles().size(), 0);
}

TEST_F(UploadChunks, OfEightFilesMayBeUnderWayInAWindowUntilTheyAreForgotten) {
    std::string last;
    for (int number = 0; number < 8; ++number) last = Begin(1, 7);
    EXPECT_EQ(Begin(1, 7), "");
    EXPECT_NE(Begin(1, 8), "");
    Hear(&CUploadChunkHandler::uploadChunkAbort, R"({"transferId":")" + last + "\"}");
    EXPECT_EQ(LeftFiles().size(), 8);
    clock.Advance(std::chrono::minutes(10));
    EXPECT_NE(Begin(1, 7), "");
    EXPECT_EQ(LeftFiles().size(), 1);
}

}  // namespace
