#include "setup/UserSettings.h"

#include <QFile>
#include <QRegularExpression>
#include <QSaveFile>

void ResetSessionLog(const QString& settingsFile) {
    QFile file(settingsFile);
    if (!file.open(QIODevice::ReadOnly)) return;
    const QString before = QString::fromUtf8(file.readAll());
    // The first such key in its section.
    static const QRegularExpression setting(
        R"(^\s*\[dev\][^\[]*?^\s*sessionLog\s*=\K[^\r\n]*)",
        QRegularExpression::MultilineOption | QRegularExpression::CaseInsensitiveOption);
    const QString after = QString(before).replace(setting, "0");
    QSaveFile changed(settingsFile);
    if (after == before || !changed.open(QIODevice::WriteOnly)) return;
    changed.write(after.toUtf8());
    changed.commit();
}
