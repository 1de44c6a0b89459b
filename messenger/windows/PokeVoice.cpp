#include "messenger/windows/PokeVoice.h"

#include <QStandardPaths>
#include <algorithm>

#include "messenger/common/Log.h"
#include "messenger/common/WhiteSpace.h"

namespace {

constexpr char kProgram[] = "espeak-ng";
constexpr qsizetype kLongestText = 8192;
constexpr int kLongestPhrase = 40;
constexpr std::chrono::seconds kLongestSpeech(15);

QString PickPokeVoicePhrase(CPokeVoice::Kind kind, int level, const QString& text) {
    static const QStringList pokes = {"아야!", "아파!", "왜 때려!", "그만 때려!", "으아악!"};
    static const QStringList summonses = {"멱살 잡혔다!", "놔! 놔!", "끌려간다아아!", "가요 가요 간다고!",
                                          "살려줘어어!"};
    const int row = std::clamp(level, 1, 5) - 1;
    if (kind == CPokeVoice::Kind::Poke) return pokes[row];
    const QString own = MakeSpeakableText(text);
    return own.isEmpty() ? summonses[row] : own;
}

// Controls, and marks that only turn the direction of writing.
bool IsSilent(QChar character) {
    const char16_t code = character.unicode();
    return code <= 0x1F || (code >= 0x7F && code <= 0x9F) || (code >= 0x2028 && code <= 0x202E) ||
           (code >= 0x2066 && code <= 0x2069);
}

}  // namespace

QString MakeSpeakableText(QString text) {
    if (text.size() > kLongestText) return {};
    text = TrimUnicodeSpace(CollapseWhitespace(text.removeIf(IsSilent)));
    qsizetype end = 0;
    for (int count = 0; count < kLongestPhrase && end < text.size(); ++count) {
        end += text[end].isHighSurrogate() ? 2 : 1;
    }
    return TrimUnicodeSpace(text.left(end));
}

bool CPokeVoice::IsReady() const {
    return !QStandardPaths::findExecutable(kProgram).isEmpty();
}

bool CPokeVoice::Speak(Kind kind, int level, const QString& text) {
    if (!IsReady()) {
        DebugLog("[PokeVoice] 한국어 음색 없음 — 음성 비활성 (영어 음성으로 한글 읽기 금지)");
        return false;
    }
    const bool isSpeaking = speech_.state() != QProcess::NotRunning;
    if (isSpeaking && (currentKind_ == Kind::Summons || kind == Kind::Poke)) {
        DebugLog(QString("[PokeVoice] BUSY — 현재=%1 요청=%2, 건너뜀")
                     .arg(static_cast<int>(currentKind_))
                     .arg(static_cast<int>(kind)));
        return false;
    }
    Stop();
    currentKind_ = kind;
    const QString phrase = PickPokeVoicePhrase(kind, level, text);
    speech_.start(kProgram, {"-v", "ko", "--stdin"});
    speech_.write(phrase.toUtf8());
    speech_.closeWriteChannel();
    limit_.StartOnce(kLongestSpeech);
    DebugLog(QString("[PokeVoice] 재생 kind=%1 level=%2 len=%3")
                 .arg(static_cast<int>(kind))
                 .arg(level)
                 .arg(phrase.size()));
    return true;
}

void CPokeVoice::Stop() {
    speech_.kill();
    speech_.waitForFinished();
}
