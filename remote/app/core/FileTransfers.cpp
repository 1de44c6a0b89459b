#include "remote/app/core/FileTransfers.h"

#include <algorithm>
#include <string_view>

#include "remote/app/core/ChannelCalls.h"
#include "remote/common/Text.h"

namespace rc {

std::optional<FileAsk> FileAsk::Decode(const rcjson::Value& event) {
    const rcjson::Value* askId = event.Find("askId");
    if (!askId || !askId->IsInteger()) return {};
    FileAsk ask{.askId = askId->AsInt(),
                .incoming = event.GetString("direction", "in") == "in",
                .isCopied = event.GetString("mode") == "clipboard",
                .fileCount = ReadNumber(event, "fileCount").value_or(0),
                .totalBytes = ReadNumber(event, "totalBytes").value_or(0),
                .peer = MakeReadable(event.GetString("peer")),
                .timeoutSeconds = ReadNumber(event, "timeoutSeconds").value_or(60)};
    for (const rcjson::Value& name : event.GetArray("names")) {
        if (name.IsString()) ask.names.append(MakeReadable(name.AsString()));
    }
    return ask;
}

QString FileAsk::GetTitle() const {
    if (!incoming) return "파일을 원격 사용자에게 보낼까요?";
    return isCopied ? "복사한 파일을 받을까요?" : "파일을 받을까요?";
}

QString FileAsk::GetSummary() const {
    constexpr int kShown = 3;
    QString summary =
        names.isEmpty() ? QString::number(fileCount) + "개 파일" : names.mid(0, kShown).join(", ");
    if (names.size() > kShown) summary += " 외 " + QString::number(names.size() - kShown) + "건";
    return summary + " · " + FormatBytes(totalBytes);
}

std::optional<FileProgress> FileProgress::Decode(const rcjson::Value& event) {
    const rcjson::Value* transferId = event.Find("transferId");
    const std::string token = event.GetString("token");
    if (!transferId || transferId->GetKind() != rcjson::Kind::Number || token.empty()) return {};
    return FileProgress{.token = token,
                        .sending = event.GetString("direction", "send") == "send",
                        .seq = ReadNumber(event, "seq").value_or(0),
                        .done = ReadNumber(event, "done").value_or(0),
                        .total = ReadNumber(event, "total").value_or(0),
                        .outcome = event.GetString("outcome")};
}

double FileProgress::GetFraction() const {
    return total <= 0 ? 0 : std::clamp(static_cast<double>(done) / static_cast<double>(total), 0.0, 1.0);
}

QString FileProgress::GetLabel() const {
    if (IsFinished()) return DescribeOutcome(outcome);
    return (sending ? "보내는 중 " : "받는 중 ") + FormatBytes(done) + " / " + FormatBytes(total);
}

QString FormatBytes(int64_t bytes) {
    constexpr int kStep = 1024;
    if (bytes < kStep) return QString::number(bytes) + " B";
    double value = static_cast<double>(bytes) / kStep;
    const char* unit = " KB";
    for (const char* larger : {" MB", " GB"}) {
        if (value < kStep) break;
        value /= kStep;
        unit = larger;
    }
    return QString::number(value, 'f', value < 10 ? 1 : 0) + unit;
}

QString DescribeOutcome(const std::string& outcome) {
    struct Ending {
        std::string_view start;  // of the outcome
        const char* text;
    };
    static constexpr Ending kEndings[] = {
        {"일부 실패", "도착하지 않은 파일이 있을 수 있어요."},
        {"상대가 거부함", "상대방이 받지 않았어요."},
        {"거부(busy)", "상대방이 다른 파일을 받고 있어요."},
        {"거부(", "상대방 PC가 파일을 받을 수 없어요."},
        {"거부됨", "받지 않았어요."},
        {"읽기 실패", "보내는 동안 파일이 바뀌었거나 지워져서 멈췄어요."},
        {"스테이징 실패", "받은 파일을 둘 자리를 마련하지 못했어요."},
        {"송신 중단(connectionLost)", "연결이 끊겨서 멈췄어요."},
        {"송신 중단", "상대방 PC에서 파일을 읽지 못해서 멈췄어요."},
        {"검증 실패", "파일이 온전히 도착하지 않아서 저장하지 않았어요."},
        {"승인 대상과 다름", "받기로 한 파일과 달라서 저장하지 않았어요."},
        {"반영 실패(clipboardWrite)", "받은 파일을 클립보드에 담지 못했어요."},
        {"반영 실패", "받은 파일을 다운로드 폴더에 저장하지 못했어요."},
        {"상대 중단(notDelivered)", "상대방 PC에 파일을 저장하지 못했어요."},
        {"상대 중단(userCancelled)", "상대방이 취소했어요."},
        {"상대 중단", "상대방 쪽에서 전송이 멈췄어요."},
        {"userCancelled", "취소했어요."},
        {"acceptTimeout", "상대방이 대답하지 않아서 그만뒀어요."},
        {"연결 끊김(확인 전)", "연결이 끊겨서 파일이 도착했는지 알 수 없어요."},
        {"연결 끊김", "연결이 끊겨서 멈췄어요."},
        {"idleTimeout", "전송이 더 나아가지 않아서 그만뒀어요."},
    };
    for (const Ending& ending : kEndings) {
        if (outcome.starts_with(ending.start)) return ending.text;
    }
    // What went well comes with words of its own. What is left of the reasons are names in English.
    const bool isText = std::ranges::any_of(outcome, [](char character) { return (character & 0x80) != 0; });
    return isText ? QString::fromStdString(outcome) : "파일이 올바르게 오지 않아서 그만뒀어요.";
}

}  // namespace rc
