#include "messenger/login/RestartResume.h"

#include <QRandomGenerator>
#include <QRegularExpression>
#include <array>

#include "messenger/common/Instance.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "platform/Clock.h"

namespace {

constexpr char kResume[] = "--resume=";
constexpr int64_t kFreshSeconds = 600;

bool HasUrl(const QStringList& arguments) {
    return !arguments.filter("://").isEmpty();
}

QString GetNonce(const QStringList& arguments) {
    return GetResumeArgument(arguments).mid(qstrlen(kResume));
}

QString MakeNonce() {
    std::array<quint32, 4> numbers;
    QRandomGenerator::system()->fillRange(numbers.data(), numbers.size());
    return QByteArray(reinterpret_cast<const char*>(numbers.data()), sizeof numbers).toHex();
}

// -1 when the clock has been set back since.
int64_t GetAgeInSeconds(const KeyringItem& item) {
    const int64_t ageMs = UnixMs() - item.modifiedMs;
    return ageMs < 0 ? -1 : ageMs / 1000;
}

// The number, the user and the token, a line each.
std::optional<ResumeLogin> ParseItem(const std::string& secret, const QString& nonce) {
    const QStringList lines = SplitByString(QString::fromStdString(secret), "\n", 3);
    const bool isWhole = lines.size() == 3 && !lines[1].isEmpty() && !lines[2].isEmpty();
    if (!isWhole || (!nonce.isEmpty() && lines[0] != nonce)) return {};
    return ResumeLogin{lines[1], lines[2]};
}

}  // namespace

QString GetResumeArgument(const QStringList& arguments) {
    static const QRegularExpression form(QString("^%1[0-9a-f]{32}$").arg(kResume));
    const QStringList given = arguments.filter(QRegularExpression(QString("^") + kResume));
    const bool isGood = !HasUrl(arguments) && !given.isEmpty() && form.match(given.back()).hasMatch();
    return isGood ? given.back() : QString();
}

QString SaveRestartResumeLogin(Keyring& keyring, const ResumeLogin& login) {
    const QString nonce = MakeNonce();
    std::string secret = (nonce + "\n" + login.userId + "\n" + login.refreshToken).toStdString();
    const bool isSaved = keyring.Write(MakeRestartCredentialName(), secret);
    SecureWipeString(secret);
    if (isSaved) return kResume + nonce;
    DebugLog("[RestartResume] 임시 항목 저장 실패 — 넘겨주지 않음");
    return {};
}

void TouchRestartResumeLogin(Keyring& keyring, const QStringList& arguments) {
    const QString nonce = GetNonce(arguments);
    const QString name = MakeRestartCredentialName();
    KeyringItem item;
    if (nonce.isEmpty() || keyring.Read(name, item) != Keyring::Answer::Found) return;
    if (ParseItem(item.secret, nonce)) {
        // The keyring keeps the time of an item that is written unchanged.
        const bool isRenewed = keyring.Delete(name) && keyring.Write(name, item.secret);
        DebugLog(QString("[RestartResume] 스왑 직전 저장 시각 갱신 ") + (isRenewed ? "완료" : "실패"));
    }
    SecureWipeString(item.secret);
}

std::optional<ResumeLogin> TakeRestartResumeLogin(Keyring& keyring, const QStringList& arguments) {
    const QString name = MakeRestartCredentialName();
    KeyringItem item;
    if (keyring.Read(name, item) != Keyring::Answer::Found) return {};
    keyring.Delete(name);

    const QString nonce = GetNonce(arguments);
    const int64_t age = GetAgeInSeconds(item);
    const bool hasUrl = HasUrl(arguments);
    const bool isFresh = !hasUrl && age >= 0 && age <= kFreshSeconds;
    const std::optional<ResumeLogin> login =
        isFresh || !nonce.isEmpty() ? ParseItem(item.secret, nonce) : std::nullopt;
    SecureWipeString(item.secret);
    DebugLog(
        QString("[RestartResume] 임시 항목 발견 → 삭제. 넘겨받기=%1 (인자 값 %2, 저장 뒤 %3초, URL 인자=%4)")
            .arg(login ? "예" : "아니오", nonce.isEmpty() ? "없음" : "있음")
            .arg(age)
            .arg(hasUrl));
    if (login) SessionLog("[App] 업데이트 재시작 — 직전 로그인 넘겨받음");
    return login;
}
