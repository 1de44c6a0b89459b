#include "remote/runner/host/Negotiation.h"

#include <gtest/gtest.h>

namespace rc {
namespace {

// The features with commas between them, or what the user reads.
std::string Read(const std::string& json, const SelectionRules& rules = {}) {
    rcjson::Value message;
    EXPECT_TRUE(rcjson::Parse(json, message)) << json;
    const auto result = ReadSelection(message, rules);
    if (const auto* problem = std::get_if<std::string>(&result)) return *problem;
    std::string features;
    for (const std::string& feature : std::get<Selection>(result).features) features += feature + ",";
    return features;
}

std::string Select(const std::string& features) {
    return R"({"selectedFeatures":[)" + features + R"(],"selectedMediaTypes":[1]})";
}

}  // namespace

TEST(ReadSelection, TakesWhatWeCanDoAndSaysWhyNot) {
    for (const auto& [json, result] : std::vector<std::pair<std::string, std::string>>{
             {Select(R"("input","clipboard")"), "input,clipboard,"},
             {R"({"selectedFeatures":[],"selectedMediaTypes":[1,7]})", ""},
             {R"({"selectedFeatures":[]})", "세션 기능 협상 결과 없음 — 세션을 진행할 수 없습니다"},
             {R"({"selectedFeatures":{},"selectedMediaTypes":[1]})",
              "세션 기능 협상 결과 없음 — 세션을 진행할 수 없습니다"},
             {R"({"selectedFeatures":[],"selectedMediaTypes":[1,"1"]})",
              "세션 협상 결과 형식 오류(selectedMediaTypes)"},
             {R"({"selectedFeatures":[3],"selectedMediaTypes":[1]})",
              "세션 협상 결과 형식 오류(selectedFeatures)"},
             {R"({"selectedFeatures":[],"selectedMediaTypes":[3]})",
              "영상 코덱 협상 실패(미선언/미지원 타입)"},
             {R"({"selectedFeatures":[],"selectedMediaTypes":[1,3],"selectedVideoMediaType":3})",
              "영상 코덱 협상 실패(미선언/미지원 타입)"},
             {R"({"selectedFeatures":[],"selectedMediaTypes":[1],"selectedVideoMediaType":1.5})",
              "영상 코덱 선택값 형식 오류"},
             {Select(R"("webrtcVideo")"), "WebRTC 기능 협상 불일치"}}) {
        EXPECT_EQ(Read(json), result) << json;
    }
}

TEST(ReadSelection, KeepsWhatTheSessionRestsOn) {
    const SelectionRules rules{.webrtcMode = true,
                               .former = Selection{{"webrtcVideo", "orderedControllerRelease"}}};
    for (const auto& [features, result] : std::vector<std::pair<std::string, std::string>>{
             {R"("webrtcVideo","orderedControllerRelease","clipboard")",
              "webrtcVideo,orderedControllerRelease,clipboard,"},
             {R"("webrtcVideo")", "재접속 controller 해제 협상 결과 변경"},
             {R"("orderedControllerRelease")", "재접속 영상 전송 협상 결과 변경"},
             {R"("webrtcVideo","orderedControllerRelease","peerRelayV1")", "peer 영상 세대 협상 불일치"},
             {R"("webrtcVideo","orderedControllerRelease","peerRelayV1","shareScope","shareScopeWebrtcV1")",
              "재접속 peer 전송 협상 변경"}}) {
        EXPECT_EQ(Read(Select(features), rules), result) << features;
    }
    EXPECT_EQ(Read(Select(R"("webrtcVideo")"), {.webrtcMode = true, .ownDevice = true}),
              "내 기기 원격 WebRTC 필수 기능 협상 실패");
}

}  // namespace rc
