#include "setup/UserSettings.h"

#include <QFile>
#include <QRegularExpression>
#include <QSaveFile>

void ResetSessionLog(const QString& settingsFile) {
    QFile file(settingsFile);
    if (!file.open(QIODevice::ReadOnly)) return;
    const QString before = QString::fromLatin1(file.readAll());  // every byte stays, whatever the encoding
    // The first such key in its section.
    static const QRegularExpression setting(
        R"(^(?:\xEF\xBB\xBF)?\s*\[dev\][^\[]*?^\s*sessionLog\s*=\K[^\r\n]*)",
        QRegularExpression::MultilineOption | QRegularExpression::CaseInsensitiveOption);
    const QString after = QString(before).replace(setting, "0");
    QSaveFile changed(settingsFile);
    if (after == before || !changed.open(QIODevice::WriteOnly)) return;
    changed.write(after.toLatin1());
    if (changed.flush()) changed.commit();  // which alone would put a part in the file's place on a full disk
}
