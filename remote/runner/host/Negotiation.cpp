#include "remote/runner/host/Negotiation.h"

#include <algorithm>

#include "remote/common/Log.h"

namespace rc {

namespace {

constexpr int kFirstMediaType = 1;
constexpr int kLastMediaType = 4;
constexpr int kNoMediaType = 2;  // was never given

// 0 for a number that isn't a kind of video.
int ToVideoMediaType(int64_t number) {
    const bool isOne = number >= kFirstMediaType && number <= kLastMediaType && number != kNoMediaType;
    return isOne ? static_cast<int>(number) : 0;
}

// The first check that fails. The order is what the user reads.
const char* FindFeatureProblem(const Selection& selection, const SelectionRules& rules) {
    const bool webrtcVideo = selection.Has("webrtcVideo");
    const bool peerRelay = selection.Has("peerRelayV1");
    const bool hasPeerNeeds =
        webrtcVideo && selection.Has("shareScope") && selection.Has("shareScopeWebrtcV1");
    if (rules.ownDevice && !(peerRelay && hasPeerNeeds)) return "내 기기 원격 WebRTC 필수 기능 협상 실패";
    if (webrtcVideo && !rules.webrtcMode) return "WebRTC 기능 협상 불일치";
    if (peerRelay && !hasPeerNeeds) return "peer 영상 세대 협상 불일치";
    if (!rules.former) return nullptr;
    if (peerRelay != rules.former->Has("peerRelayV1")) return "재접속 peer 전송 협상 변경";
    if (webrtcVideo != rules.former->Has("webrtcVideo")) return "재접속 영상 전송 협상 결과 변경";
    return nullptr;
}

}  // namespace

std::vector<std::string> OfferedFeatures(bool webrtcMode) {
    std::vector<std::string> features = {"input", "specialInput", "shareScope",
                                         "pause", "clipboard",    kControllerRelease};
    if (webrtcMode) {
        features.insert(features.end(), {"webrtcVideo", "peerRelayV1", "shareScopeWebrtcV1", "sharedPortV1"});
    }
    return features;
}

bool Selection::Has(std::string_view feature) const {
    return std::ranges::find(features, feature) != features.end();
}

bool HasSelection(const rcjson::Value& message) {
    return message.Find("selectedFeatures") || message.Find("selectedMediaTypes");
}

std::variant<Selection, std::string> ReadSelection(const rcjson::Value& message,
                                                   const SelectionRules& rules) {
    const auto findArray = [&](std::string_view key) {
        const rcjson::Value* found = message.Find(key);
        return found && found->GetKind() == rcjson::Kind::Array ? found : nullptr;
    };
    const rcjson::Value* features = findArray("selectedFeatures");
    const rcjson::Value* mediaTypes = findArray("selectedMediaTypes");
    if (!features || !mediaTypes) {
        Log(LogLevel::Error, "ACTIVE 확정본 결손 (features=%d types=%d) — 세션 종료", features != nullptr,
            mediaTypes != nullptr);
        return "세션 기능 협상 결과 없음 — 세션을 진행할 수 없습니다";
    }

    if (!std::ranges::all_of(mediaTypes->AsArray(), &rcjson::Value::IsInteger)) {
        return "세션 협상 결과 형식 오류(selectedMediaTypes)";
    }
    const rcjson::Value* videoType = message.Find("selectedVideoMediaType");
    if (videoType && !videoType->IsInteger()) return "영상 코덱 선택값 형식 오류";
    Selection selection{.features = {},
                        .videoMediaType = ToVideoMediaType(videoType ? videoType->AsInt() : kH264Media)};
    // We offer no other kind.
    const bool isSelected = std::ranges::any_of(mediaTypes->AsArray(), [&](const rcjson::Value& type) {
        return type.AsInt() == selection.videoMediaType;
    });
    if (selection.videoMediaType != kH264Media || !isSelected)
        return "영상 코덱 협상 실패(미선언/미지원 타입)";

    for (const rcjson::Value& feature : features->AsArray()) {
        if (!feature.IsString()) return "세션 협상 결과 형식 오류(selectedFeatures)";
        selection.features.push_back(feature.AsString());
    }
    if (rules.former && rules.former->Has(kControllerRelease) != selection.Has(kControllerRelease)) {
        return "재접속 controller 해제 협상 결과 변경";
    }
    if (const char* problem = FindFeatureProblem(selection, rules)) return problem;
    return selection;
}

}  // namespace rc
