#include "remote/runner/files/ViewerFileClient.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QDirIterator>
#include <QTemporaryDir>
#include <csignal>

#include "platform/Folders.h"
#include "remote/runner/files/FileSet.h"
#include "remote/runner/files/StagingArea.h"
#include "remote/runner/files/TransferMessages.h"
#include "tests/WaitUntil.h"
#include "tests/platform/FakeClipboard.h"
#include "tests/remote/JoinedChannels.h"

using namespace rcfile;
using namespace std::chrono_literals;

namespace {

// A user who takes what is offered, unless told otherwise.
class Participant {
public:
    Participant(JoinedChannels& line, JoinedChannels::End end, Clipboard& clipboard)
        : client(line.GetFactory(end), clipboard) {
        client.SetEventSink([this](const rcjson::Value& event) {
            const std::string kind = event.GetString("kind");
            if (kind == "channel") isReady = event.GetBool("ready");
            if (kind == "error") errors.push_back(event.GetString("reason"));
            if (kind == "progress" && !event.GetString("outcome").empty()) {
                outcomes.push_back(event.GetString("outcome"));
            }
            if (kind == "progress" && event.GetInt("done") > 0) hasMoved = true;
            if (kind == "ask") {
                ask = event;
                asked.push_back(event.Find("names")->AsArray().front().AsString());
                if (accepts) client.RespondFileAsk(event.GetInt("askId"), true);
            }
            if (kind == "askClosed") ask = {};
        });
        rc::ExchangeResult session;
        session.peerUserName = "김철수";
        client.Start(session, 1);
    }

    bool accepts = true;
    bool isReady = false;
    bool hasMoved = false;
    rcjson::Value ask;
    std::vector<std::string> asked;
    std::vector<std::string> errors;
    std::vector<std::string> outcomes;
    rc::ViewerFileClient client;
};

QStringList ListAll(const QString& folder) {
    QStringList paths;
    QDirIterator entries(folder, QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                         QDirIterator::Subdirectories);
    while (entries.hasNext()) paths += QDir(folder).relativeFilePath(entries.next());
    paths.sort();
    return paths;
}

class ViewerFileClientTest : public ::testing::Test {
protected:
    ViewerFileClientTest() {
        qputenv("QZ_REMOTE_FILE_STAGING", staging_.path().toUtf8());
        QDir(DownloadsFolder()).removeRecursively();
    }
    ~ViewerFileClientTest() override { qunsetenv("QZ_REMOTE_FILE_STAGING"); }

    QString MakeFile(const QString& name, const QByteArray& content) {
        const QString path = source_.filePath(name);
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        file.open(QIODevice::WriteOnly);
        file.write(content);
        return path;
    }

    QTemporaryDir source_;
    QTemporaryDir staging_;
    FakeClipboard clipboard_;
    JoinedChannels line_;
};

}  // namespace

TEST_F(ViewerFileClientTest, CarriesFoldersBothWaysAtOnceByteForByte) {
    const QString decomposed = QStringLiteral("여름.txt").normalized(QString::NormalizationForm_D);
    MakeFile("사진/2026/" + decomposed, "summer");
    MakeFile("사진/겨울.bin", QByteArray(3'000'000, '\0') + "end");
    MakeFile("사진/빈.txt", "");
    for (int number = 1; number < 8192; ++number) MakeFile("many/" + QString::number(number), "x");

    Participant host(line_, JoinedChannels::Host, clipboard_);
    Participant viewer(line_, JoinedChannels::Viewer, clipboard_);
    ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
    host.client.SendFiles({source_.filePath("사진")});
    viewer.client.SendFiles({source_.filePath("many")});
    ASSERT_TRUE(WaitUntil([&] { return host.outcomes.size() == 2 && viewer.outcomes.size() == 2; }, 60s));

    const QDir downloads(DownloadsFolder());
    EXPECT_EQ(ListAll(downloads.filePath("many")).size(), 8191);
    EXPECT_EQ(ListAll(downloads.filePath("사진")),
              (QStringList{"2026", "2026/여름.txt", "겨울.bin", "빈.txt"}));
    EXPECT_EQ(ReadFile(downloads.filePath("사진/2026/여름.txt")), "summer");
    EXPECT_EQ(ReadFile(downloads.filePath("사진/겨울.bin")), QByteArray(3'000'000, '\0') + "end");
    EXPECT_EQ(ListAll(staging_.path()), QStringList());
}

TEST_F(ViewerFileClientTest, TellsBothUsersWhenTheLineDropsAndCarriesTheNextSet) {
    const QString file = MakeFile("large", QByteArray(100'000'000, 'x'));
    Participant host(line_, JoinedChannels::Host, clipboard_);
    Participant viewer(line_, JoinedChannels::Viewer, clipboard_);
    ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
    host.client.SendFiles({file});
    ASSERT_TRUE(WaitUntil([&] { return viewer.hasMoved; }));
    line_.Drop();
    ASSERT_TRUE(WaitUntil([&] { return !host.outcomes.empty() && !viewer.outcomes.empty(); }));
    EXPECT_EQ(host.outcomes, viewer.outcomes);
    EXPECT_EQ(ListAll(staging_.path()), QStringList());

    line_.Restore();
    ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
    host.client.SendFiles({MakeFile("small", "x")});
    ASSERT_TRUE(WaitUntil([&] { return viewer.outcomes.size() == 2; }));
    EXPECT_EQ(viewer.outcomes.back(), "다운로드 폴더에 저장됨 (1개)");
}

namespace {

// A sender that keeps to its offer, or not.
class Peer {
public:
    explicit Peer(JoinedChannels& line) : channel_(line.Make(JoinedChannels::Host)) {
        channel_->SetCallbacks({.onFrame = [this](const rc::Frame& frame) {
            rcjson::Value answer;
            if (frame.command != RC_FILE_ANSWER || !rcjson::Parse(frame.body, answer)) return;
            if (answer.GetBool("accept")) SendStream();
        }});
        channel_->Start({.channel = "file"});
    }

    void Send(const Manifest& set, uint64_t offeredBytes, const std::string& digest = {}) {
        ContainerWriter writer(set);
        stream_ = writer.Read(set.totalBytes);
        end_ = {{"transferId", 1}, {"status", "complete"}, {"sha256", digest}};
        if (digest.empty()) end_["sha256"] = WriteDigest(writer.FinishDigest());
        TransferOffer offer = MakeOffer(1, "explicit", set, "관리자");
        offer.totalBytes = offeredBytes;
        channel_->SendJson(RC_FILE_OFFER, 0, WriteOffer(offer));
    }

private:
    void SendStream() {
        for (size_t at = 0; at < stream_.size(); at += 65'536) {
            channel_->SendFrame(RC_FILE_CHUNK, 0, MakeChunk(1, 0, stream_.substr(at, 65'536)));
        }
        channel_->SendJson(RC_FILE_END, 0, end_);
    }

    std::string stream_;
    rcjson::Object end_;
    std::unique_ptr<rc::RelayChannel> channel_;
};

// Files that grow beyond it can't be written, as on a full disk.
class FileSizeLimit {
public:
    explicit FileSizeLimit(rlim_t bytes) {
        signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &former_);
        const rlimit limit{std::min(bytes, former_.rlim_max), former_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FileSizeLimit() { setrlimit(RLIMIT_FSIZE, &former_); }

private:
    rlimit former_;
};

}  // namespace

TEST_F(ViewerFileClientTest, LeavesNothingOfASetThatIsntWhatWasOffered) {
    const Manifest good = CollectEntries({MakeFile("file", QByteArray(2'000'000, 'x'))}).manifest;
    Manifest climbing = good;
    climbing.entries[0].name = "../f";
    for (const auto& [set, offeredBytes, digest, diskSpace, outcome] :
         std::vector<std::tuple<Manifest, uint64_t, std::string, rlim_t, std::string>>{
             {good, good.totalBytes, std::string(64, 'a'), RLIM_INFINITY, "검증 실패"},
             {good, 1'000'000, "", RLIM_INFINITY, "승인 대상과 다름(byteCountMismatch)"},
             {good, good.totalBytes + 1, "", RLIM_INFINITY, "승인 대상과 다름(byteCountMismatch)"},
             {climbing, good.totalBytes, "", RLIM_INFINITY, "containerRejected"},
             {good, good.totalBytes, "", 1'000'000, "스테이징 실패"},
             {good, good.totalBytes, "", RLIM_INFINITY, "다운로드 폴더에 저장됨 (1개)"}}) {
        JoinedChannels line;
        Participant viewer(line, JoinedChannels::Viewer, clipboard_);
        Peer peer(line);
        ASSERT_TRUE(WaitUntil([&] { return viewer.isReady; }));
        const FileSizeLimit limit(diskSpace);
        peer.Send(set, offeredBytes, digest);
        ASSERT_TRUE(WaitUntil([&] { return !viewer.outcomes.empty(); }));
        EXPECT_EQ(viewer.outcomes.front(), outcome);
        EXPECT_EQ(viewer.ask.GetString("peer"), "김철수");
        EXPECT_EQ(ListAll(staging_.path()), QStringList());
        const bool isGood = outcome.starts_with("다운");
        EXPECT_EQ(ListAll(DownloadsFolder()), isGood ? QStringList("file") : QStringList()) << outcome;
    }
}

TEST_F(ViewerFileClientTest, SaysThatFilesHaveArrivedOnlyWhenTheyAreSaved) {
    const QString file = MakeFile("file", QByteArray(2'000'000, 'x'));
    for (const auto& [diskSpace, outcome, saved] :
         {std::tuple(rlim_t(1'000'000), "상대 중단(notDelivered)", QStringList()),
          {RLIM_INFINITY, "전송 완료", QStringList("file")}}) {
        JoinedChannels line;
        Participant host(line, JoinedChannels::Host, clipboard_);
        Participant viewer(line, JoinedChannels::Viewer, clipboard_);
        ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
        const FileSizeLimit limit(diskSpace);
        host.client.SendFiles({file});
        ASSERT_TRUE(WaitUntil([&] { return !host.outcomes.empty(); }));
        EXPECT_EQ(host.outcomes.front(), outcome);
        EXPECT_EQ(ListAll(DownloadsFolder()), saved);
    }
}

TEST_F(ViewerFileClientTest, TakesAQuestionBackWhenTheSessionIsStoppedOrTheLineDrops) {
    for (const bool isStopped : {true, false}) {
        JoinedChannels line;
        Participant host(line, JoinedChannels::Host, clipboard_);
        Participant viewer(line, JoinedChannels::Viewer, clipboard_);
        viewer.accepts = false;
        ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
        host.client.SendFiles({MakeFile("file", "x")});
        ASSERT_TRUE(WaitUntil([&] { return viewer.ask.IsObject(); }));
        if (isStopped) {
            viewer.client.Stop();
        } else {
            line.Drop();
        }
        EXPECT_TRUE(WaitUntil([&] { return !viewer.ask.IsObject(); }));
    }
}

TEST_F(ViewerFileClientTest, StopsAtOnceAndTidiesUpByItself) {
    for (int number = 0; number < 8000; ++number) {
        MakeFile("many/" + QString::number(number), QByteArray(10'000, 'x'));
    }
    Participant host(line_, JoinedChannels::Host, clipboard_);
    Participant viewer(line_, JoinedChannels::Viewer, clipboard_);
    ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
    host.client.SendFiles({source_.filePath("many")});
    ASSERT_TRUE(WaitUntil([&] { return ListAll(staging_.path()).size() > 4000; }));
    QElapsedTimer time;
    time.start();
    viewer.client.Stop();
    EXPECT_LT(time.elapsed(), 50);
    EXPECT_TRUE(WaitUntil([&] { return ListAll(staging_.path()).isEmpty(); }));
    EXPECT_EQ(ListAll(DownloadsFolder()), QStringList());
}

TEST_F(ViewerFileClientTest, SaysWhyASendCantBegin) {
    Participant host(line_, JoinedChannels::Host, clipboard_);
    Participant viewer(line_, JoinedChannels::Viewer, clipboard_);
    viewer.accepts = false;
    ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
    const QString file = MakeFile("file", "x");
    host.client.SendFiles({});
    host.client.SendFiles({file, MakeFile("folder/file", "y")});
    host.client.SendFiles({source_.filePath("nothing")});
    host.client.SendFiles({file});
    host.client.SendFiles({file});
    line_.Refuse(3);  // while the second waits for the first
    ASSERT_TRUE(WaitUntil([&] { return host.errors.size() == 3; }));
    host.client.Stop();
    host.client.SendFiles({file});
    ASSERT_TRUE(WaitUntil([&] { return host.errors.size() == 4; }));
    EXPECT_EQ(host.errors,
              (std::vector<std::string>{"duplicateTopLevel", "unreadable", "notReady", "notReady"}));
}

TEST_F(ViewerFileClientTest, SendsAllThatIsChosenInItsOrderEvenWhileNobodyTakesWhatWasCopied) {
    FakeClipboard hostClipboard;
    Participant host(line_, JoinedChannels::Host, hostClipboard);
    Participant viewer(line_, JoinedChannels::Viewer, clipboard_);
    viewer.accepts = false;
    host.client.SendFiles({"nothing"});
    ASSERT_TRUE(WaitUntil([&] { return viewer.isReady && !host.errors.empty(); })) << "so it has begun";
    hostClipboard.WriteFiles({MakeFile("copied", "x")});
    ASSERT_TRUE(WaitUntil([&] { return viewer.ask.GetString("mode") == "clipboard"; }));
    viewer.accepts = true;
    for (const char* name : {"1", "2", "3"}) host.client.SendFiles({MakeFile(name, "x")});
    EXPECT_TRUE(WaitUntil([&] { return ListAll(DownloadsFolder()) == QStringList{"1", "2", "3"}; }));
    EXPECT_EQ(viewer.asked, (std::vector<std::string>{"copied", "1", "2", "3"}));
}

// The news of it is gone as soon as the next one is under way.
TEST_F(ViewerFileClientTest, TellsAtTheEndOfSeveralSetsThatOneHasFailed) {
    for (const bool isDeclined : {true, false}) {
        JoinedChannels line;
        Participant host(line, JoinedChannels::Host, clipboard_);
        Participant viewer(line, JoinedChannels::Viewer, clipboard_);
        viewer.accepts = false;
        ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
        for (const char* name : {"1", "2", "3"}) host.client.SendFiles({MakeFile(name, "x")});
        ASSERT_TRUE(WaitUntil([&] { return viewer.ask.IsObject(); }));
        viewer.accepts = true;
        if (!isDeclined) QFile::remove(source_.filePath("2"));
        viewer.client.RespondFileAsk(viewer.ask.GetInt("askId"), !isDeclined);
        ASSERT_TRUE(WaitUntil([&] { return host.outcomes.size() + host.errors.size() == 3; }));
        EXPECT_EQ(host.outcomes.back(), "일부 실패");
        host.client.SendFiles({MakeFile("4", "x")});
        ASSERT_TRUE(WaitUntil([&] { return host.outcomes.size() + host.errors.size() == 4; }));
        EXPECT_EQ(host.outcomes.back(), "전송 완료");
    }
}

TEST_F(ViewerFileClientTest, SaysAtOnceThatAnotherSetCantBeSentAndAgainAtTheEnd) {
    Participant host(line_, JoinedChannels::Host, clipboard_);
    Participant viewer(line_, JoinedChannels::Viewer, clipboard_);
    viewer.accepts = false;
    ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
    host.client.SendFiles({MakeFile("file", "x")});
    ASSERT_TRUE(WaitUntil([&] { return viewer.ask.IsObject(); }));
    host.client.SendFiles({source_.filePath("nothing")});
    ASSERT_TRUE(WaitUntil([&] { return !host.errors.empty(); })) << "the first still waits for its answer";
    viewer.client.RespondFileAsk(viewer.ask.GetInt("askId"), true);
    ASSERT_TRUE(WaitUntil([&] { return !host.outcomes.empty(); }));
    EXPECT_EQ(host.outcomes.back(), "일부 실패");
}

TEST_F(ViewerFileClientTest, OffersWhatIsCopiedOnceAndPutsItOnTheOtherClipboard) {
    FakeClipboard hostClipboard;
    clipboard_.WriteFiles({MakeFile("before", "x")});
    Participant host(line_, JoinedChannels::Host, hostClipboard);
    Participant viewer(line_, JoinedChannels::Viewer, clipboard_);
    viewer.client.SendFiles({"nothing"});
    ASSERT_TRUE(WaitUntil([&] { return host.isReady && !viewer.errors.empty(); })) << "so it has begun";
    clipboard_.WriteFiles({MakeFile("copied", "content")});
    ASSERT_TRUE(WaitUntil([&] { return !host.outcomes.empty(); }));
    EXPECT_EQ(host.outcomes.front(), "클립보드에 담김 (1개) — 붙여넣기하세요");
    ASSERT_EQ(hostClipboard.GetFiles().size(), 1);
    EXPECT_EQ(ReadFile(hostClipboard.GetFiles().front()), "content");

    // Neither end offers it again.
    EXPECT_FALSE(WaitUntil([&] { return host.outcomes.size() + viewer.outcomes.size() > 2; }, 2500ms));
    viewer.client.SendFiles({source_.filePath("copied")}, "clipboard");
    ASSERT_TRUE(WaitUntil([&] { return host.outcomes.size() == 2; }));
    EXPECT_EQ(host.outcomes.back(), "이미 같은 파일이 클립보드에 있습니다");
}

TEST_F(ViewerFileClientTest, KeepsWhatIsCopiedUntilTheLineIsBackWithoutAWord) {
    FakeClipboard hostClipboard;
    Participant host(line_, JoinedChannels::Host, hostClipboard);
    Participant viewer(line_, JoinedChannels::Viewer, clipboard_);
    ASSERT_TRUE(WaitUntil([&] { return host.isReady && viewer.isReady; }));
    line_.Drop();
    ASSERT_TRUE(WaitUntil([&] { return !viewer.isReady; }));
    clipboard_.WriteFiles({MakeFile("copied", "x")});
    EXPECT_FALSE(WaitUntil([&] { return !viewer.errors.empty(); }, 2500ms))
        << "whoever copies asks for nothing";
    line_.Restore();
    EXPECT_TRUE(WaitUntil([&] { return !host.outcomes.empty(); }));
}
