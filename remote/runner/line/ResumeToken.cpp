#include "remote/runner/line/ResumeToken.h"

#include <QByteArray>
#include <utility>

#include "platform/Clock.h"
#include "remote/common/Log.h"

namespace rc {

namespace {

constexpr int64_t kUnknownExpirySeconds = 120;

int64_t UnixSeconds() {
    return UnixMs() / 1000;
}

}  // namespace

std::optional<int64_t> ReadTokenExpiry(std::string_view token) {
    const size_t first = token.find('.');
    const size_t second = first == std::string_view::npos ? first : token.find('.', first + 1);
    if (second == std::string_view::npos) return {};
    const std::string_view middle = token.substr(first + 1, second - first - 1);
    const auto decoded = QByteArray::fromBase64Encoding(QByteArray(middle.data(), middle.size()),
                                                        QByteArray::Base64UrlEncoding |
                                                            QByteArray::AbortOnBase64DecodingErrors |
                                                            QByteArray::OmitTrailingEquals);
    rcjson::Value content;
    if (!decoded || !rcjson::Parse((*decoded).toStdString(), content)) return {};
    const int64_t expiry = content.GetInt("exp");
    return expiry > 0 ? std::optional(expiry) : std::nullopt;
}

void ResumeToken::SetResumeToken(const std::string& token, int64_t epoch) {
    if (!token_.empty() && epoch < epoch_) {
        Log(LogLevel::Warn, "[%s] epoch 역행 회전분 무시 (%lld < %lld)", channel_.c_str(),
            static_cast<long long>(epoch), static_cast<long long>(epoch_));
        return;
    }
    const std::optional<int64_t> expiry = ReadTokenExpiry(token);
    if (!expiry) {
        Log(LogLevel::Warn, "[%s] resume token exp 판독 실패 — 보수적 만료 적용", channel_.c_str());
    }
    token_ = last_ = token;
    epoch_ = epoch;
    expiry_ = expiry.value_or(UnixSeconds() + kUnknownExpirySeconds);
}

void ResumeToken::ApplyResumeFromJson(const rcjson::Value& message) {
    const rcjson::Value* resume = message.Find("resume");
    if (!resume) return;
    const std::string token = resume->GetString("resumeToken");
    if (!token.empty()) SetResumeToken(token, resume->GetInt("epoch"));
}

std::string ResumeToken::Take() {
    const std::string token = std::exchange(token_, {});
    return UnixSeconds() < expiry_ ? token : "";
}

}  // namespace rc
