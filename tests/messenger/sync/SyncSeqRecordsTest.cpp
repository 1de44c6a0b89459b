#include "messenger/sync/SyncSeqRecords.h"

#include <gmock/gmock.h>

#include "messenger/common/Json.h"

using testing::ElementsAre;

TEST(SyncSeqRecords, ReadsSequenceNumbersFromIntegersAndDigitsAlone) {
    for (const auto& [json, number] : std::vector<std::pair<std::string, std::optional<int64_t>>>{
             {"0", 0},
             {R"("0042")", 42},
             {"9223372036854775806", 9223372036854775806},
             {R"("9223372036854775806")", 9223372036854775806},
             {"9223372036854775807", {}},
             {R"("9223372036854775807")", {}},
             {R"("00000000000000000001")", {}},
             {"-1", {}},
             {"5.0", {}},
             {R"("")", {}},
             {R"("+5")", {}},
             {"true", {}},
             {"null", {}}}) {
        EXPECT_EQ(JsonToSeq(ParseJsonUtf8(json)), number) << json;
    }
}

TEST(SyncSeqRecords, TakesAnErrorCodeForAnErrorUnlessItIsAWholeNumber) {
    EXPECT_EQ(JsonErrorCode(ParseJsonUtf8(R"({"errorCode": -46})")), -46);
    for (const char* reply :
         {"{}", "[]", R"({"errorCode": 0.0})", R"({"errorCode": "0"})", R"({"errorCode": 4294967296})"}) {
        EXPECT_EQ(JsonErrorCode(ParseJsonUtf8(reply)), -1) << reply;
    }
}

TEST(SyncSeqRecords, KeepsOnlyEnvelopesThatNameAStreamAndARange) {
    std::vector<std::string> streams;
    for (const SyncSeqEnvelope& envelope : ParseSyncSeqEnvelopes(ParseJsonUtf8(R"([
             {"d": "noti", "g": "g1", "from": 1, "to": 1},
             {"d": "room", "s": "abc", "g": "g1", "from": "3", "to": 4},
             {"d": "room", "g": "g1", "from": 1, "to": 1},
             {"d": "msg", "g": "g1", "from": 2, "to": 1},
             {"d": "msg", "g": "", "from": 1, "to": 1},
             {"d": "msg", "g": "g1", "to": 1},
             "msg"])"))) {
        streams.push_back(EnvelopeStreamKey(envelope));
    }
    EXPECT_THAT(streams, ElementsAre("noti", "room/abc"));
}

TEST(SyncSeqRecords, JudgesAnEnvelopeByTheCursor) {
    const auto judge = [](const char* state, int64_t from, int64_t to, const char* gen = "g1") {
        const SyncStreamRow cursor{.stream = "msg", .gen = "g1", .seq = 5, .state = state};
        return JudgeEnvelope(cursor, {"msg", "", gen, from, to});
    };
    EXPECT_EQ(judge("LIVE", 4, 5), EnvelopeVerdict::Covered);
    EXPECT_EQ(judge("CATCHING_UP", 5, 5), EnvelopeVerdict::Covered);
    EXPECT_EQ(judge("LIVE", 6, 7), EnvelopeVerdict::Next);
    EXPECT_EQ(judge("LIVE", 7, 7), EnvelopeVerdict::Gap);
    EXPECT_EQ(judge("LIVE", 5, 6), EnvelopeVerdict::Undecidable);
    EXPECT_EQ(judge("CATCHING_UP", 6, 6), EnvelopeVerdict::Undecidable);
    EXPECT_EQ(judge("LIVE", 4, 5, "g2"), EnvelopeVerdict::Undecidable);
    EXPECT_EQ(JudgeEnvelope({}, {"msg", "", "g1", 1, 1}), EnvelopeVerdict::Undecidable);
}
