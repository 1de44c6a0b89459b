#include "remote/app/core/FileTransferBus.h"

#include <gtest/gtest.h>

#include <QRegularExpression>

#include "platform/ManualClock.h"
#include "tests/remote/app/FakeRunner.h"

using rcjson::Object;
using namespace std::chrono_literals;

namespace {

// What a user can read: whole Korean words, and no name of the program's own.
bool IsReadable(const QString& text) {
    static const QRegularExpression names("[a-z]{4,}");
    return !text.isEmpty() && !text.contains(names);
}

class FileTransferBusTest : public testing::Test {
protected:
    // One report of a transfer.
    void Tell(const char* token, int seq, const char* outcome = "") {
        Object event = FakeRunner::MakeProgress(seq, outcome);
        event["token"] = token;
        bus_.Handle(event);
    }
    std::string GetCurrent() const {
        const auto& current = bus_.current.Get();
        return current ? current->token + " " + std::to_string(current->seq) : "";
    }

    FakeRunner runner_;
    rc::FileTransferBus bus_{runner_.channels.core.GetAppEnd(), rc::Logger::Core};
};

}  // namespace

TEST_F(FileTransferBusTest, ShowsTheOldestTransferThatRunsElseTheLastOne) {
    Tell("a", 3);
    Tell("a", 2);  // late
    EXPECT_EQ(GetCurrent(), "a 3");
    Tell("b", 1);
    EXPECT_EQ(GetCurrent(), "a 3");
    Tell("a", 4);
    EXPECT_EQ(GetCurrent(), "a 4");
    Tell("a", 5, "전송 완료");
    EXPECT_EQ(GetCurrent(), "b 1");
    Tell("b", 2, "전송 완료");
    EXPECT_EQ(GetCurrent(), "b 2");
    Tell("a", 1);  // the name may come again
    EXPECT_EQ(GetCurrent(), "a 1");
    bus_.Handle(Object{{"kind", "channel"}, {"ready", false}});
    EXPECT_EQ(GetCurrent(), "");
}

TEST_F(FileTransferBusTest, AsksOneThingAfterTheOther) {
    ManualClock clock;
    const auto getAsk = [&] { return bus_.ask.Get() ? bus_.ask.Get()->askId : 0; };
    for (const int id : {1, 2, 3, 4}) bus_.Handle(FakeRunner::MakeOffer(id));
    EXPECT_EQ(getAsk(), 1) << "the newer one would be answered in its place";
    bus_.Handle(Object{{"kind", "askClosed"}, {"askId", 2}});
    bus_.Respond(1, true);
    bus_.Handle(FakeRunner::MakeOffer(5));
    clock.Advance(999ms);
    EXPECT_EQ(getAsk(), 0) << "the mouse is still there";
    clock.Advance(1ms);
    EXPECT_EQ(getAsk(), 3);
    bus_.ForgetAsks();
    clock.Advance(1s);
    EXPECT_EQ(getAsk(), 0);
}

TEST_F(FileTransferBusTest, HidesNoErrorBehindATransferThatIsOver) {
    const Object refusal = {{"kind", "error"}, {"reason", "oversize"}};
    Tell("a", 1);
    bus_.Handle(refusal);
    EXPECT_EQ(GetCurrent(), "a 1");
    Tell("a", 2, "전송 완료");
    bus_.Handle(refusal);
    EXPECT_EQ(GetCurrent(), "");
    EXPECT_EQ(bus_.error.Get(), "전송 상한(256MB)을 넘습니다");
}

TEST_F(FileTransferBusTest, SaysNoMoreThatNothingCanBeSentOnceTheLineIsBack) {
    bus_.Handle(Object{{"kind", "channel"}, {"ready", false}});
    bus_.Handle(Object{{"kind", "error"}, {"reason", "notReady"}});
    EXPECT_NE(bus_.error.Get(), "");
    bus_.Handle(Object{{"kind", "channel"}, {"ready", true}});
    EXPECT_EQ(bus_.error.Get(), "");
}

TEST(FileTransfers, WriteSizesShort) {
    for (const auto& [bytes, text] : std::vector<std::pair<int64_t, QString>>{{1023, "1023 B"},
                                                                              {1024, "1.0 KB"},
                                                                              {10238, "10.0 KB"},
                                                                              {10240, "10 KB"},
                                                                              {1048576, "1.0 MB"},
                                                                              {2LL << 40, "2048 GB"}}) {
        EXPECT_EQ(rc::FormatBytes(bytes), text);
    }
}

TEST(FileTransfers, AreAskedAboutByTheirRealNames) {
    const auto ask = rc::FileAsk::Decode(rcjson::Object{
        {"askId", 1}, {"peer", "나하\u202E김"}, {"names", rcjson::Array{"\u202Egnp.exe", "b"}}});
    EXPECT_EQ(ask->GetSummary(), "gnp.exe, b · 0 B") << "turned round, it would be a picture";
    EXPECT_EQ(ask->peer, "나하김");
}

TEST(FileTransfers, HaveWordsForEachOutcome) {
    for (const char* outcome :
         {"전송 완료", "다운로드 폴더에 저장됨 (3개)", "클립보드에 담김 (5개) — 붙여넣기하세요",
          "이미 같은 파일이 클립보드에 있습니다", "거부(busy)", "읽기 실패(shortRead)", "송신 중단(aborted)",
          "승인 대상과 다름(manifestMismatch)", "반영 실패(publish)", "상대 중단(idleTimeout)",
          "userCancelled", "containerRejected", "somethingNew"}) {
        EXPECT_TRUE(IsReadable(rc::DescribeOutcome(outcome))) << outcome;
    }
}
