#include "remote/runner/files/TransferEngine.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include "platform/Folders.h"
#include "platform/ManualClock.h"
#include "remote/runner/files/FileSet.h"
#include "remote/runner/files/StagingArea.h"
#include "remote/runner/files/TransferMessages.h"
#include "tests/Damage.h"

using namespace rcfile;
using namespace std::chrono_literals;

namespace {

// The line and the user, in the test's hands.
class TestHost : public TransferHost {
public:
    void SendFrame(uint16_t command, std::string body, uint32_t) override {
        if (other) other->OnFileFrame(command, body);
        if (command == RC_FILE_CHUNK) {
            ++chunks;
        } else {
            said += std::move(body);
        }
    }
    size_t GetWaitingBytes() override { return waitingBytes; }
    bool MayAsk() override { return true; }
    void AskIncoming(const TransferOffer&, std::function<void(bool)> answer) override {
        onAnswer = std::move(answer);
        isAsked = true;
    }
    void CloseAsk() override { isAsked = false; }
    void OnTransferEvent(const TransferEvent& event) override { outcomes += event.outcome; }
    DeliveryResult DeliverReceivedFiles(const ReceivedSet&, const std::string&) override { return delivery; }
    void Log(const std::string&) override {}
    TransferIdentity LocalIdentity() override { return {}; }

    std::string TakeSaid() { return std::exchange(said, {}); }

    TransferEngine* other = nullptr;  // hears what is sent
    size_t waitingBytes = 0;
    DeliveryResult delivery;
    int chunks = 0;
    std::string said;
    std::string outcomes;
    std::function<void(bool)> onAnswer;
    bool isAsked = false;
};

constexpr uint32_t kFirstSent = 0x40000001;

class TransferEngineTest : public ::testing::Test {
protected:
    Manifest MakeSet(int size) {
        const QString path = folder_.filePath("file");
        ReplaceFile(path, QByteArray(size, 'x'));
        return CollectEntries({path}).manifest;
    }

    void Hear(uint16_t command, rcjson::Object message) {
        engine_.OnFileFrame(command, rcjson::Serialize(std::move(message)));
    }
    void Hear(std::string_view stream) { engine_.OnFileFrame(RC_FILE_CHUNK, MakeChunk(1, 0, stream)); }
    void HearOffer(uint32_t id) {
        Hear(RC_FILE_OFFER, WriteOffer(MakeOffer(id, "explicit", MakeSet(1), "")));
    }

    ManualClock clock_;
    QTemporaryDir folder_;
    TestHost host_;
    StagingArea staging_{folder_.filePath("staging")};
    TransferEngine engine_{host_, staging_, End::Viewer};
};

}  // namespace

TEST_F(TransferEngineTest, TakesAnAnswerOnlyForTheOfferThatTheUserSaw) {
    HearOffer(1);
    const auto answerToFirst = host_.onAnswer;
    Hear(RC_FILE_CANCEL, {{"transferId", 1}});
    EXPECT_FALSE(host_.isAsked);
    clock_.Advance(1s);
    HearOffer(1);
    answerToFirst(true);
    EXPECT_EQ(host_.said, "");
    host_.onAnswer(true);
    host_.onAnswer(true);
    EXPECT_EQ(host_.said, R"({"accept":true,"confirms":true,"transferId":1})");
}

TEST_F(TransferEngineTest, EndsOnlyTheTransferThatTheOtherEndMeans) {
    for (const bool isItsOwn : {true, false}) {
        TestHost host, otherHost;
        TransferEngine engine(host, staging_, End::Viewer), other(otherHost, staging_, End::Host);
        host.other = &other;
        otherHost.other = &engine;
        engine.BuildOffer(MakeSet(1), "explicit", "");
        other.BuildOffer(MakeSet(1), "explicit", "");
        isItsOwn ? other.CancelSend("idleTimeout") : other.CancelReceive("idleTimeout");
        EXPECT_EQ(engine.IsSending(), isItsOwn);
        EXPECT_EQ(host.isAsked, !isItsOwn);
    }
}

// The relay may have kept the other one's offer for the end that was away.
TEST_F(TransferEngineTest, EndsNothingThatTheOtherEndSendsWhenItsOwnLineWasLost) {
    TestHost otherHost;
    TransferEngine other(otherHost, staging_, End::Host);
    other.BuildOffer(MakeSet(1), "explicit", "");
    host_.other = &other;
    engine_.BuildOffer(MakeSet(1), "explicit", "");
    EXPECT_TRUE(otherHost.isAsked);
    engine_.OnConnectionLost();
    EXPECT_FALSE(otherHost.isAsked);
    EXPECT_TRUE(other.IsSending());
}

TEST_F(TransferEngineTest, AsksNoFasterThanAUserCanRead) {
    HearOffer(1);
    EXPECT_TRUE(host_.isAsked);
    Hear(RC_FILE_CANCEL, {{"transferId", 1}});
    host_.outcomes.clear();
    for (uint32_t id = 2; id < 10; ++id) {
        HearOffer(id);
        EXPECT_FALSE(host_.isAsked) << "a click on the question before would answer this one";
        if (id < 9) Hear(RC_FILE_CANCEL, {{"transferId", id}});
    }
    EXPECT_EQ(host_.outcomes, "");
    clock_.Advance(1s);
    engine_.CheckTimeouts();
    EXPECT_TRUE(host_.isAsked);
}

TEST_F(TransferEngineTest, SendsNoFasterThanTheOtherEndReceives) {
    const Manifest set = MakeSet(3'000'000);
    ASSERT_TRUE(engine_.BuildOffer(set, "explicit", ""));
    EXPECT_FALSE(engine_.BuildOffer(set, "explicit", ""));
    Hear(RC_FILE_ANSWER, {{"transferId", kFirstSent}, {"accept", 1}});
    EXPECT_EQ(host_.chunks, 0);
    Hear(RC_FILE_ANSWER, {{"transferId", kFirstSent}, {"accept", true}});
    EXPECT_EQ(host_.chunks, 16);
    Hear(RC_FILE_PROGRESS, {{"transferId", kFirstSent}, {"received", 262'144}});
    EXPECT_EQ(host_.chunks, 20);
    Hear(RC_FILE_PROGRESS, {{"transferId", kFirstSent}, {"received", 999'999'999}});
    EXPECT_EQ(host_.chunks, 36);
    Hear(RC_FILE_PROGRESS, {{"transferId", kFirstSent}, {"received", 36 * 65'536}});
    EXPECT_EQ(host_.chunks, 46);
}

TEST_F(TransferEngineTest, IsDoneWhenTheOtherEndHasSavedTheFiles) {
    uint32_t id = kFirstSent;
    for (const auto& [command, answer, outcome] :
         std::vector<std::tuple<uint16_t, rcjson::Object, std::string>>{
             {RC_FILE_PROGRESS, {{"delivered", true}}, "전송 완료"},
             {RC_FILE_CANCEL, {{"reason", "notDelivered"}}, "상대 중단(notDelivered)"}}) {
        engine_.BuildOffer(MakeSet(300'000), "explicit", "");
        Hear(RC_FILE_ANSWER, {{"transferId", id}, {"accept", true}, {"confirms", true}});
        Hear(RC_FILE_PROGRESS, {{"transferId", id}, {"received", 262'144}});
        clock_.Advance(100s);  // its disk is slow
        engine_.CheckTimeouts();
        EXPECT_EQ(host_.outcomes, "");
        rcjson::Object message = answer;
        message["transferId"] = id++;
        Hear(command, message);
        EXPECT_EQ(std::exchange(host_.outcomes, {}), outcome);
    }
}

TEST_F(TransferEngineTest, DoesntSayThatASetHasStoppedWhichTheOtherEndMayHaveSaved) {
    engine_.BuildOffer(MakeSet(1), "explicit", "");
    Hear(RC_FILE_ANSWER, {{"transferId", kFirstSent}, {"accept", true}, {"confirms", true}});
    engine_.OnConnectionLost();
    EXPECT_EQ(host_.outcomes, "연결 끊김(확인 전)");
}

TEST_F(TransferEngineTest, IsDoneWhenAllHasLeftThisPcForAnOlderVersion) {
    engine_.BuildOffer(MakeSet(1), "explicit", "");
    Hear(RC_FILE_ANSWER, {{"transferId", kFirstSent}, {"accept", true}});
    host_.waitingBytes = 1;
    engine_.CheckTimeouts();
    EXPECT_EQ(host_.outcomes, "");
    host_.waitingBytes = 0;
    engine_.CheckTimeouts();
    EXPECT_EQ(host_.outcomes, "전송 완료");
}

TEST_F(TransferEngineTest, TellsTheSenderWhetherTheFilesAreSaved) {
    const std::string yes = R"({"delivered":true,"transferId":1})";
    const std::string no = R"({"reason":"notDelivered","transferId":1})";
    for (const auto& [isWhole, isSaved, answer] :
         {std::tuple(true, false, no), {false, true, no}, {true, true, yes}}) {
        host_.delivery.ok = isSaved;
        HearOffer(1);
        host_.onAnswer(true);
        host_.said.clear();
        ContainerWriter writer(MakeSet(1));
        Hear(writer.Read(1000));
        const std::string digest = isWhole ? WriteDigest(writer.FinishDigest()) : std::string(64, 'a');
        Hear(RC_FILE_END, {{"transferId", 1}, {"status", "complete"}, {"sha256", digest}});
        EXPECT_EQ(host_.TakeSaid(), answer);
    }
    engine_.OnConnectionLost();
    EXPECT_TRUE(host_.said.ends_with(yes)) << "it may have been lost";
}

// Else whoever has got a yes for one byte could fill the disk.
TEST_F(TransferEngineTest, WritesNoMoreThanWasOffered) {
    HearOffer(1);
    host_.onAnswer(true);
    host_.said.clear();
    ContainerWriter writer(MakeSet(60'000));
    Hear(writer.Read(50'000));
    EXPECT_EQ(host_.said, R"({"reason":"byteCountMismatch","transferId":1})");
    EXPECT_TRUE(QDir(folder_.filePath("staging")).isEmpty());
}

TEST_F(TransferEngineTest, WaitsAMinuteForTheOtherEndAndForTheUser) {
    engine_.BuildOffer(MakeSet(1), "explicit", "");
    HearOffer(7);
    host_.said.clear();
    clock_.Advance(60s);
    engine_.CheckTimeouts();
    EXPECT_EQ(host_.said, "");
    clock_.Advance(1s);
    engine_.CheckTimeouts();
    EXPECT_EQ(host_.TakeSaid(), R"({"accept":false,"reason":"declined","transferId":7})"
                                R"({"reason":"acceptTimeout","transferId":1073741825})");
    EXPECT_FALSE(host_.isAsked);

    clock_.Advance(1s);
    HearOffer(8);
    host_.onAnswer(true);
    host_.said.clear();
    clock_.Advance(61s);
    engine_.CheckTimeouts();
    EXPECT_EQ(host_.said, R"({"reason":"idleTimeout","transferId":8})");
}

TEST_F(TransferEngineTest, StandsWhateverTheOtherEndSaysAndWhenever) {
    const Manifest set = MakeSet(100);
    ContainerWriter writer(set);
    const std::string stream = writer.Read(1000);
    writer.Read(1);
    const std::vector<std::pair<uint16_t, std::string>> messages = {
        {RC_FILE_OFFER, rcjson::Serialize(WriteOffer(MakeOffer(1, "explicit", set, "")))},
        {RC_FILE_ANSWER, R"({"transferId":1073741825,"accept":true,"confirms":true})"},
        {RC_FILE_CHUNK, MakeChunk(1, 0, stream)},
        {RC_FILE_PROGRESS, R"({"transferId":1073741825,"received":100})"},
        {RC_FILE_PROGRESS, R"({"transferId":1073741825,"delivered":true})"},
        {RC_FILE_END,
         R"({"transferId":1,"status":"complete","sha256":")" + WriteDigest(writer.FinishDigest()) + "\"}"},
        {RC_FILE_CANCEL, R"({"transferId":1,"reason":"userCancelled"})"}};
    int delivered = 0;
    Damage::RepeatWithSeeds([&](Damage& damage) {
        TransferEngine engine(host_, staging_, End::Viewer);
        engine.BuildOffer(set, "explicit", "");
        for (int step = 0; step < 20; ++step) {
            auto [command, body] = damage.PickOne(messages);
            if (damage.Number(3) == 0) damage.Apply(body);
            engine.OnFileFrame(command, body);
            if (host_.onAnswer && damage.Number(2) > 0) host_.onAnswer(damage.Number(3) > 0);
            if (damage.Number(20) == 0) engine.OnConnectionLost();
            clock_.Advance(std::chrono::seconds(damage.Number(4)));
            engine.CheckTimeouts();
        }
        delivered += host_.outcomes.find("반영 실패") != std::string::npos;
        host_.outcomes.clear();
    });
    EXPECT_GT(delivered, 0);
    EXPECT_TRUE(QDir(folder_.filePath("staging")).isEmpty());
}

TEST(TransferMessages, DropOffersThatBreakTheRules) {
    const rcjson::Object good = {{"transferId", 1},
                                 {"mode", "explicit"},
                                 {"entryCount", 8192},
                                 {"fileCount", 0},
                                 {"totalBytes", 268'435'456},
                                 {"topLevelCount", 17},
                                 {"topLevel", rcjson::Array(16, "a")},
                                 {"manifestSha256", std::string(64, 'A')}};
    EXPECT_TRUE(ReadOffer(good));
    for (const auto& [key, value, isGood] : std::vector<std::tuple<std::string, rcjson::Value, bool>>{
             {"transferId", -1, false},
             {"mode", "Explicit", false},
             {"entryCount", 8193, false},
             {"fileCount", 8193, false},
             {"totalBytes", 0, false},
             {"totalBytes", 268'435'457, false},
             {"topLevelCount", 0, false},
             {"topLevelCount", 15, false},
             {"topLevel", rcjson::Array(17, "a"), false},
             {"topLevel", rcjson::Array{1}, false},
             {"topLevel", rcjson::Array{std::string(1025, 'a')}, false},
             {"topLevel", "a", true},
             {"manifestSha256", std::string(62, 'a'), false},
             {"manifestSha256", std::string(63, 'a'), false},
             {"manifestSha256", std::string(63, 'a') + ' ', false},
             {"senderName", 1, true}}) {
        rcjson::Object offer = good;
        offer[key] = value;
        EXPECT_EQ(ReadOffer(offer).has_value(), isGood) << key << rcjson::Serialize(value);
    }
}
