#include "setup/UserSettings.h"

#include <QFile>
#include <QRegularExpression>

#include "platform/Folders.h"

void ResetSessionLog(const QString& settingsFile) {
    QFile file(settingsFile);
    if (!file.open(QIODevice::ReadOnly)) return;
    const QString before = QString::fromLatin1(file.readAll());  // every byte stays, whatever the encoding
    // The first such key in its section.
    static const QRegularExpression setting(
        R"(^(?:\xEF\xBB\xBF)?\s*\[dev\][^\[]*?^\s*sessionLog\s*=\K[^\r\n]*)",
        QRegularExpression::MultilineOption | QRegularExpression::CaseInsensitiveOption);
    const QString after = QString(before).replace(setting, "0");
    if (after != before) ReplaceFile(settingsFile, after.toLatin1());
}
