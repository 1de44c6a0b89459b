#include "remote/app/Texts.h"

#include <QRegularExpression>
#include <algorithm>
#include <iterator>
#include <string_view>

#include "remote/app/core/FileTransfers.h"

namespace rc {

namespace {

constexpr char kStartAgain[] = "메신저에서 원격제어를 다시 시작해 주세요.";

template <typename Text>
struct Entry {
    std::string_view name;
    Text text;
};
// The last entry is for all other names.
template <typename Text, size_t size>
const Text& Find(const Entry<Text> (&entries)[size], std::string_view name) {
    const auto last = std::prev(std::end(entries));
    return std::find_if(entries, last, [&](const auto& entry) { return entry.name == name; })->text;
}

QString ReadText(const rcjson::Value& object, std::string_view key) {
    return QString::fromStdString(object.GetString(key));
}

}  // namespace

QString GetSubject(const std::string& name) {
    constexpr int kMaxName = 40;
    return name.empty() ? "상대방이 " : QString::fromStdString(name).left(kMaxName) + " 님이 ";
}

Message DescribeLaunchError(const std::string& error) {
    static const Entry<Message> entries[] = {
        {"missingNonce", {"링크에 연결 정보가 빠져 있어요", kStartAgain}},
        {"invalidServer", {"링크에 적힌 서버 주소가 올바르지 않아요", kStartAgain}},
        {"", {"열 수 없는 링크예요", kStartAgain}},
    };
    return Find(entries, error);
}

Message DescribeMissingMode() {
    return {"내 다른 PC에는 아직 연결할 수 없어요",
            "이 버전에서는 대화 상대의 PC를 보거나 내 PC를 보여 줄 수 있어요."};
}

Message DescribeSessionEnd(const std::string& result, int64_t code) {
    if (result == "httpError") {
        return {
            "서버에서 원격제어 화면을 받지 못했어요",
            QString("잠시 뒤에 다시 시도해 주세요. 계속되면 관리자에게 알려 주세요. (오류 %1)").arg(code)};
    }
    static const Entry<Message> entries[] = {
        {"localEnded", {"원격제어를 마쳤어요", "이 창은 닫아도 돼요."}},
        {"peerEnded", {"상대방이 원격제어를 마쳤어요", "이 창은 닫아도 돼요."}},
        {"connectionLost", {"연결이 끊겼어요", "네트워크를 확인한 뒤 메신저에서 다시 시작해 주세요."}},
        {"exchangeFailed",
         {"연결하지 못했어요", "링크를 이미 썼거나 시간이 지났을 수 있어요. 메신저에서 다시 시작해 주세요."}},
        {"noNonce", {"이미 사용한 링크예요", kStartAgain}},
        {"originMismatch", {"서버가 아닌 곳에서 온 화면이라 열지 않았어요", kStartAgain}},
        {"resourceError", {"서버에 연결할 수 없어요", "네트워크를 확인한 뒤 메신저에서 다시 시작해 주세요."}},
        {"", {"원격제어가 끝났어요", kStartAgain}},
    };
    return Find(entries, result);
}

QString DescribeGuest(const rcjson::Value& guest) {
    QStringList parts;
    const QString label = ReadText(guest, "label");
    const QString code = ReadText(guest, "connectCode");
    if (!label.isEmpty()) parts.append(label);
    if (guest.GetBool("joined")) {
        parts.append("손님이 들어왔어요");
    } else if (!code.isEmpty()) {
        constexpr int kMinute = 60;
        const int64_t minutes = (guest.GetInt("expiresIn") + kMinute - 1) / kMinute;
        parts.append(QString("접속 코드 %1 %2").arg(code.left(3), code.mid(3)).trimmed() +
                     (minutes > 0 ? QString(" (%1분 안에 입력)").arg(minutes) : ""));
    }
    const QString invitation = ReadText(guest, "inviteUrl");
    if (!guest.GetBool("joined") && !invitation.isEmpty()) parts.append("초대 링크 " + invitation);
    return parts.join(" · ");
}

Message DescribeHelp() {
    return {"원격 지원 받기",
            "접속번호를 받아 도와줄 사람에게 불러 주세요.\n허용하기 전에는 이 PC가 보이지 않아요."};
}

QString FindNumber(const std::string& detail) {
    static const QRegularExpression number("^접속번호 (\\w{3})(\\w+) ");
    const QRegularExpressionMatch match = number.match(QString::fromStdString(detail));
    return match.hasMatch() ? match.captured(1) + " " + match.captured(2) : "";
}

Message DescribeQuestion(const std::string& peer) {
    return {GetSubject(peer) + "이 PC를 보려고 해요",
            "허용하면 화면을 보면서 마우스와 키보드도 쓸 수 있어요.\n언제든 그만 보여 줄 수 있어요."};
}

Message DescribeHostEnd(const std::string& reason) {
    constexpr char kHidden[] = "이제 상대방에게 이 PC가 보이지 않아요.";
    static const Entry<Message> entries[] = {
        {"localEnded", {"원격제어를 마쳤어요", kHidden}},
        {"peerEnded", {"상대방이 원격제어를 마쳤어요", kHidden}},
        {"connectionLost", {"연결이 끊겨서 원격제어가 끝났어요", kHidden}},
        {"", {"원격제어가 끝났어요", kHidden}},
    };
    return Find(entries, reason);
}

Message DescribeHostError(const std::string& error, Seen seen) {
    struct Cause {
        std::string_view start;  // of the error
        const char* text;
    };
    static constexpr char kUsedLink[] = "이미 사용한 링크예요. 메신저에서 원격제어를 다시 시작해 주세요.";
    static constexpr char kNoServer[] = "서버에 연결할 수 없어요. 네트워크를 확인한 뒤 다시 시도해 주세요.";
    static constexpr char kNoMonitor[] = "보여 주던 모니터가 꺼졌거나 빠졌어요. 화면을 다시 골라 주세요.";
    static const Cause causes[] = {
        {"접속 코드", "번호가 맞지 않거나 시간이 지났어요. 상대방에게 다시 확인해 주세요."},
        {"세션 인증 실패", kUsedLink},
        {"nonce 미보유", kUsedLink},
        {"이 링크는", kUsedLink},
        {"BE 요청", kNoServer},
        {"BE 응답 수신", kNoServer},
        {"relay", kNoServer},
        {"세션 복구 실패", kNoServer},
        {"캡처 가능한", "이 데스크톱의 화면은 보여 줄 수 없어요. 로그인할 때 Xorg를 골라 주세요."},
        {"승인한 모니터", kNoMonitor},
        {"선택한 공유 대상", kNoMonitor},
        {"모니터 구성", "모니터 구성이 바뀌어서 멈췄어요. 다시 연결해 주세요."},
        {"공유 중인 창", "보여 주던 창이 닫히거나 최소화되어서 멈췄어요."},
        {"", "잠시 뒤에 다시 시도해 주세요. 계속되면 관리자에게 알려 주세요."},
    };
    const Cause* cause =
        std::ranges::find_if(causes, [&](const Cause& one) { return error.starts_with(one.start); });
    return {seen == Seen::Yes ? "원격제어가 멈췄어요" : "연결하지 못했어요", cause->text};
}

Message DescribeOffer(const rcjson::Value& ask) {
    QStringList names;
    const rcjson::Value* all = ask.Find("names");
    for (const rcjson::Value& name : all ? all->AsArray() : rcjson::Array()) {
        names.append(QString::fromStdString(name.AsString()));
    }
    const QString files =
        QString("파일 %1개(%2)를 ")
            .arg(QString::number(ask.GetInt("fileCount")), FormatBytes(ask.GetInt("totalBytes")));
    if (ask.GetString("direction") == "out") {
        return {"복사한 " + files + "상대방에게도 보낼까요?", names.join(", ")};
    }
    return {GetSubject(ask.GetString("peer")) + files + "보내려고 해요", names.join(", ")};
}

QString DescribeSendError(const std::string& reason) {
    static const Entry<QString> entries[] = {
        {"notReady", "아직 파일을 보낼 수 없어요. 잠시 뒤에 다시 시도해 주세요."},
        {"busy", "다른 파일을 보내고 있어요. 끝난 뒤에 다시 시도해 주세요."},
        {"oversize", "파일이 너무 커서 보낼 수 없어요."},
        {"tooManyEntries", "파일이 너무 많아요. 나누어 보내거나 압축해 주세요."},
        {"badPath", "보낼 수 없는 이름이나 링크가 들어 있어요."},
        {"duplicateTopLevel", "이름이 같은 파일은 함께 보낼 수 없어요."},
        {"unreadable", "파일을 읽을 수 없어요."},
        {"", "파일을 보낼 수 없어요."},
    };
    return Find(entries, reason);
}

}  // namespace rc
