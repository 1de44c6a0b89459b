#include "messenger/sync/SyncCacheV3Tracker.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "platform/ManualClock.h"

namespace {

using Applied = SyncCacheV3Tracker::Applied;

// A connection whose server offers "noti" and "message", and has been asked to begin.
class SyncCacheV3 : public ::testing::Test {
protected:
    SyncCacheV3() { Connect(); }

    void Connect() {
        tracker.SetAdvertisedSyncDomains(ParseJsonUtf8(R"(["noti","message"])"));
        tracker.SendBegin([this](const Json::Value& body, auto onReply, auto onFail) {
            begins.push_back(JsonToUtf8(body));
            answerBegin = onReply;
            failBegin = onFail;
        });
    }
    void AnswerBegin(const std::string& issued = "\"0\"") {
        const std::string requestId = ParseJsonUtf8(begins.back())["requestId"].asString();
        answerBegin(
            ParseJsonUtf8(R"({"epoch":"e","requestId":")" + requestId + R"(","issued":)" + issued + "}"));
    }
    void Apply(int64_t index, Applied applied = Applied::Yes, const std::string& epoch = "e") {
        tracker.NoteApplied("noti", {epoch, "noti", index}, applied);
    }

    // What the next heartbeat says to be applied here; "-" when it asks nothing.
    std::string Check() {
        lastCheck = tracker.BuildCheck();
        return lastCheck.isNull() ? "-" : lastCheck["domains"][0]["applied"].asString();
    }
    void AnswerCheck(const std::string& domain, const std::string& members = "") {
        tracker.OnCheckResponse(ParseJsonUtf8(R"({"requestId":")" + lastCheck["requestId"].asString() + "\"" +
                                              members + R"(,"domains":[5,)" + domain + "]}"));
    }

    ManualClock clock;
    SyncCacheV3Tracker tracker;
    std::vector<std::string> begins;
    std::function<void(const Json::Value&)> answerBegin;
    std::function<void()> failBegin;
    Json::Value lastCheck;
};

}  // namespace

TEST(SyncCacheEnvelope, TakesItsNumberAsDigitsOnly) {
    for (const auto& [index, number] :
         std::vector<std::pair<std::string, int64_t>>{{R"("12")", 12},
                                                      {R"("9223372036854775807")", INT64_MAX},
                                                      {R"("9223372036854775808")", -1},
                                                      {R"("-1")", -1},
                                                      {R"("+1")", -1},
                                                      {R"("1 ")", -1},
                                                      {R"("")", -1},
                                                      {"12", -1}}) {
        const auto envelope = ParseSyncCacheEnvelope(
            ParseJsonUtf8(R"({"syncCache":{"epoch":"e","domain":"noti","index":)" + index + "}}"));
        EXPECT_EQ(envelope ? envelope->index : -1, number) << index;
    }
    EXPECT_FALSE(ParseSyncCacheEnvelope(ParseJsonUtf8(R"({"syncCache":{"domain":"noti","index":"1"}})")));
    EXPECT_FALSE(ParseSyncCacheEnvelope(ParseJsonUtf8("[1]")));
}

TEST_F(SyncCacheV3, FollowsTheKnownDomainAndAsksTheServerToBegin) {
    EXPECT_EQ(begins, std::vector<std::string>({R"({"domain":"noti","op":"begin","requestId":"b1"})"}));
    EXPECT_FALSE(tracker.IsAdvertisedSyncDomain("message"));
    EXPECT_EQ(Check(), "-");
    AnswerBegin();
    tracker.BuildCheck();
    EXPECT_EQ(JsonToUtf8(tracker.BuildCheck()),
              R"({"domains":[{"applied":"0","domain":"noti","epoch":"e"}],"op":"check","requestId":"c3"})");
}

TEST_F(SyncCacheV3, CountsWhatWasAppliedUpToTheFirstGap) {
    AnswerBegin();
    for (const auto& [index, applied] :
         std::vector<std::pair<int, std::string>>{{1, "1"}, {3, "1"}, {4, "1"}, {1, "1"}, {2, "4"}}) {
        Apply(index);
        EXPECT_EQ(Check(), applied) << index;
    }
    Apply(5, Applied::Yes, "earlier");
    EXPECT_EQ(Check(), "4");
}

TEST_F(SyncCacheV3, CountsInOrderWhatCameBeforeTheAnswer) {
    Apply(2);
    Apply(3, Applied::Yes, "earlier");
    Apply(1);
    AnswerBegin();
    EXPECT_EQ(Check(), "2");
}

TEST_F(SyncCacheV3, StopsForThisConnectionWhenSomethingDoesNotAddUp) {
    const std::vector<std::pair<const char*, std::function<void()>>> mishaps = {
        {"not applied", [&] { Apply(1, Applied::No); }},
        {"not applied, before the answer",
         [&] {
             tracker.OnDisconnected();
             Connect();
             Apply(1, Applied::No);
             AnswerBegin();
         }},
        {"no number", [&] { tracker.OnPushWithoutEnvelope("noti", 0x0781); }},
        {"too large a gap",
         [&] {
             for (int index = 2; index < 258; ++index) Apply(index);
             EXPECT_EQ(Check(), "0");
             tracker.CheckHeldIndex("noti", {"e", "noti", 258});
         }},
        {"other epoch", [&] { AnswerCheck(R"({"domain":"noti","epoch":"x","status":"MATCH"})"); }},
        {"unknown status", [&] { AnswerCheck(R"({"domain":"noti","epoch":"e","status":"LOST"})"); }},
        {"error", [&] { AnswerCheck("{}", R"(,"errorCode":3)"); }},
    };
    for (const auto& [name, happen] : mishaps) {
        tracker.OnDisconnected();
        Connect();
        AnswerBegin();
        EXPECT_EQ(Check(), "0") << name;
        happen();
        EXPECT_EQ(Check(), "-") << name;
        Apply(1);
        EXPECT_EQ(Check(), "-") << name;
    }
}

TEST_F(SyncCacheV3, GoesOnWhateverTheServerCompares) {
    AnswerBegin();
    Apply(1);
    for (const char* status : {"MATCH", "BEHIND"}) {
        Check();
        AnswerCheck(R"({"domain":"noti","epoch":"e","issued":"9","status":")" + std::string(status) + "\"}");
        EXPECT_EQ(Check(), "1") << status;
    }
    tracker.OnCheckResponse(ParseJsonUtf8(R"({"requestId":"c2","errorCode":1})"));  // to an older check
    EXPECT_EQ(Check(), "1");
}

TEST_F(SyncCacheV3, LeavesADomainAloneThatTheServerDoesNotBegin) {
    const std::vector<std::pair<const char*, std::function<void()>>> refusals = {
        {"no answer", [&] { failBegin(); }},
        {"silence",
         [&] {
             clock.Advance(std::chrono::milliseconds(90'001));
             Check();
         }},
        {"other request",
         [&] { answerBegin(ParseJsonUtf8(R"({"epoch":"e","requestId":"b0","issued":"0"})")); }},
        {"number as a number", [&] { AnswerBegin("0"); }},
    };
    for (const auto& [name, refuse] : refusals) {
        tracker.OnDisconnected();
        Connect();
        const size_t asked = begins.size();
        refuse();
        Apply(1);
        EXPECT_EQ(Check(), "-") << name;
        Connect();
        EXPECT_EQ(begins.size(), asked) << name;
    }
}
