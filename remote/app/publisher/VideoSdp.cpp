#include "remote/app/publisher/VideoSdp.h"

#include <QRegularExpression>
#include <QStringList>
#include <algorithm>
#include <iterator>
#include <limits>
#include <map>

namespace rc {

namespace {

constexpr size_t kMaxSdp = 131072;
constexpr int64_t kVideoClockRate = 90000;

// Of whole lines.
QRegularExpression MakePattern(const char* line) {
    return QRegularExpression("(*LF)^(?:" + QString(line) + ")$", QRegularExpression::MultilineOption);
}

// The first line that looks like this.
QRegularExpressionMatch FindLine(const QString& text, const char* line) {
    return MakePattern(line).match(text);
}

qsizetype CountLines(const QString& text, const char* line) {
    return text.count(MakePattern(line));
}

// ---- Codecs

bool IsVideo(const VideoCodec& codec, const char* mimeType) {
    return QString::fromStdString(codec.mimeType).toLower() == mimeType && codec.clockRate == kVideoClockRate;
}

QStringList SplitParameters(const VideoCodec& codec) {
    QStringList parameters;
    for (const QString& parameter : QString::fromStdString(codec.sdpFmtpLine).toLower().split(';')) {
        parameters += parameter.trimmed();
    }
    return parameters;
}

// Constrained Baseline, which every decoder knows, in packets of any size.
bool IsH264(const VideoCodec& codec) {
    if (!IsVideo(codec, "video/h264")) return false;
    std::map<QString, QString> values;
    for (const QString& parameter : SplitParameters(codec)) {
        if (parameter.isEmpty()) continue;
        const qsizetype equals = parameter.indexOf('=');
        if (equals <= 0) return false;
        const QString name = parameter.first(equals).trimmed();
        if (!values.emplace(name, parameter.sliced(equals + 1).trimmed()).second) return false;
    }
    return values["packetization-mode"] == "1" &&
           FindLine(values["profile-level-id"], "42[4-7c-f]0[0-9a-f]{2}").hasMatch();
}

// Profile 0, which it is when nothing is said.
bool IsVp9(const VideoCodec& codec) {
    if (!IsVideo(codec, "video/vp9")) return false;
    const QStringList parameters = SplitParameters(codec);
    if (parameters == QStringList{""}) return true;
    const QString lines = parameters.join('\n');
    return CountLines(lines, "profile-id\\h*=.*") == 1 && CountLines(lines, "profile-id\\h*=\\h*0") == 1 &&
           CountLines(lines, "[a-z0-9-]+\\h*=\\h*.+") == parameters.size();
}

bool IsVp8(const VideoCodec& codec) {
    return IsVideo(codec, "video/vp8") && SplitParameters(codec) == QStringList{""};
}

// ---- Descriptions

QString ReadLines(std::string_view sdp) {
    return QString::fromUtf8(sdp.data(), static_cast<qsizetype>(sdp.size())).replace("\r\n", "\n");
}

bool IsPort(const QString& digits, int lowest) {
    const int port = digits.toInt();
    return port >= lowest && port <= 0xFFFF;
}

// How many lines of a peer's answer look like this.
struct Rule {
    const char* pattern;
    qsizetype least;
    qsizetype most;
    const char* error;
};
constexpr qsizetype kMany = std::numeric_limits<qsizetype>::max();
constexpr char kBadDirection[] = "Peer SDP direction invalid";
constexpr char kBadSetup[] = "Peer SDP DTLS role invalid";
constexpr char kBadFingerprint[] = "Peer SDP needs exactly one valid sha-256 fingerprint";
constexpr char kBadBundle[] = "Peer SDP BUNDLE/mid invalid";
constexpr Rule kPeerRules[] = {
    {"a=rtcp-mux", 1, kMany, "Peer SDP rtcp-mux required"},
    {"a=(sendrecv|sendonly|recvonly|inactive)", 1, 1, kBadDirection},
    {"a=recvonly", 1, 1, kBadDirection},
    {"a=setup:.*", 1, 1, kBadSetup},
    {"a=setup:(active|passive)", 1, 1, kBadSetup},
    {"a=fingerprint:.*", 1, 1, kBadFingerprint},
    {"a=fingerprint:(?i)sha-256 [0-9a-f]{2}(:[0-9a-f]{2}){31}", 1, 1, kBadFingerprint},
    {"a=ice-ufrag:.*", 1, 1, "Peer SDP needs exactly one ice-ufrag"},
    {"a=ice-ufrag:[a-zA-Z0-9+/]{4,256}", 1, 1, "Peer SDP ice-ufrag syntax invalid"},
    {"a=ice-pwd:.*", 1, 1, "Peer SDP needs exactly one ice-pwd"},
    {"a=ice-pwd:[a-zA-Z0-9+/]{22,256}", 1, 1, "Peer SDP ice-pwd syntax invalid"},
    {"a=(ice-options|remote-candidates).*|a=ice-lite", 0, 0, "Peer SDP ICE attribute rejected"},
    {"a=mid:.*", 1, 1, kBadBundle},
    {"a=group:BUNDLE.*", 1, 1, kBadBundle},
};

// ---- Candidates

// An IPv4 address that a single machine can have.
bool IsHostAddress(const QString& address) {
    if (!FindLine(address, "\\d{1,3}(\\.\\d{1,3}){3}").hasMatch()) return false;
    const QStringList numbers = address.split('.');
    const int first = numbers.first().toInt();
    return first >= 1 && first <= 223 &&
           std::ranges::all_of(numbers, [](const QString& number) { return number.toInt() <= 0xFF; });
}

// One way by UDP, of the highest priority, and perhaps one by TCP to the same machine.
std::string ValidateRemoteIceCandidates(const QString& sdp, qsizetype mediaStart) {
    constexpr char kError[] = "Peer SDP candidate contract";
    constexpr char kCandidate[] = "a=candidate:.*";
    constexpr char kEnd[] = "a=end-of-candidates";
    constexpr int kLowestPort = 1024;
    constexpr int64_t kUdpPriority = 2130706431;

    const qsizetype count = CountLines(sdp, kCandidate);
    const qsizetype size = std::max<qsizetype>(FindLine(sdp, kEnd).capturedStart() - mediaStart, 0);
    if (CountLines(sdp, kEnd) != 1 || CountLines(sdp.mid(mediaStart, size), kCandidate) != count)
        return kError;

    const auto udp = FindLine(sdp, "a=candidate:1 1 UDP 2130706431 ([0-9.]+) (\\d{1,5}) typ host");
    if (!IsHostAddress(udp.captured(1)) || !IsPort(udp.captured(2), kLowestPort)) return kError;
    if (count == 1) return {};

    const auto tcp = FindLine(
        sdp,
        "a=candidate:[A-Za-z0-9+/]{1,32} 1 TCP (\\d{1,10}) ([0-9.]+) (\\d{1,5}) typ host tcptype passive");
    const int64_t priority = tcp.captured(1).toLongLong();
    const bool isValid = count == 2 && priority >= 1 && priority < kUdpPriority &&
                         tcp.captured(2) == udp.captured(1) && IsPort(tcp.captured(3), kLowestPort);
    return isValid ? "" : kError;
}

}  // namespace

CodecChoice SelectRemoteVideoCodecs(const std::vector<VideoCodec>& capabilities, PublishMode mode) {
    CodecChoice choice;
    const auto add = [&](bool (*isWanted)(const VideoCodec&)) {
        std::ranges::copy_if(capabilities, std::back_inserter(choice.codecs), isWanted);
    };
    add(IsH264);
    if (mode == PublishMode::Server) {
        if (choice.codecs.empty()) choice.error = "H264 constrained baseline unavailable";
        return choice;
    }
    // The web engine sends scrolled text by VP9 only a few times a second.
    add(IsVp9);
    add(IsVp8);
    if (choice.codecs.empty()) choice.error = "No supported video codec";
    return choice;
}

std::string ValidateVideoSdp(std::string_view sdp) {
    if (sdp.size() > kMaxSdp) return "Invalid SDP";
    const QString lines = ReadLines(sdp);
    const bool isVideo = CountLines(lines, "m=.*") == 1 && CountLines(lines, "m=video .*") == 1;
    return isVideo ? "" : "Video-only SDP required";
}

std::string ValidatePeerVideoSdp(std::string_view sdp) {
    if (const std::string error = ValidateVideoSdp(sdp); !error.empty()) return error;
    const QString lines = ReadLines(sdp);
    const auto media = FindLine(lines, "m=video (\\d+) UDP/TLS/RTP/SAVPF .*");
    if (!media.hasMatch()) return "Peer SDP transport invalid";
    if (!IsPort(media.captured(1), 1)) return "Peer SDP video section rejected";

    for (const Rule& rule : kPeerRules) {
        const qsizetype count = CountLines(lines, rule.pattern);
        if (count < rule.least || count > rule.most) return rule.error;
    }
    const QString mid = FindLine(lines, "a=mid:(.*)").captured(1).trimmed();
    const QString group = FindLine(lines, "a=group:BUNDLE.*").captured().trimmed();
    if (group != "a=group:BUNDLE " + mid) return "Peer SDP BUNDLE mismatch";
    return ValidateRemoteIceCandidates(lines, media.capturedStart());
}

}  // namespace rc
