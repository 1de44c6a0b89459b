#include "remote/runner/line/Hello.h"

namespace rc {

namespace {

constexpr int kProtocolVersion = 1;

constexpr int kSessionOver = 2;
bool IsFinalRefusal(int64_t code) {
    return code == kSessionOver || code == 3 || code == 6;
}

}  // namespace

std::string MakeHello(const RelayChannelConfig& config, const std::string& resumeToken) {
    rcjson::Object hello{{"channel", config.channel},
                         {"features", rcjson::Array(config.features.begin(), config.features.end())},
                         {"maxV", kProtocolVersion},
                         {"mediaTypes", rcjson::Array(config.mediaTypes.begin(), config.mediaTypes.end())},
                         {"minV", kProtocolVersion},
                         {"v", kProtocolVersion}};
    if (resumeToken.empty()) {
        hello["token"] = config.sessionToken;
    } else {
        hello["resume"] = rcjson::Object{{"resumeToken", resumeToken}};
    }
    return rcjson::Serialize(hello);
}

HelloResult ReadHelloReply(std::string_view body) {
    HelloResult result;
    if (!rcjson::Parse(body, result.reply) || !result.reply.IsObject()) {
        result.error = "HELLO 응답 파싱 실패";
        return result;
    }
    const int64_t code = result.reply.GetInt("errorCode", -1);
    const int64_t version = result.reply.GetInt("v", 1);
    if (code != 0) {
        result.error = "relay HELLO 거부(" + std::to_string(code) + ")";
        result.isFinal = IsFinalRefusal(code);
        result.isSessionOver = code == kSessionOver;
    } else if (version != kProtocolVersion) {
        result.error = "지원하지 않는 프로토콜 버전(" + std::to_string(version) + ")";
        result.isFinal = true;
    }
    return result;
}

}  // namespace rc
