// The text of one ini file: sections in brackets, key=value lines, lines that begin with ";" are comments.
// Names are found in any letter case. The file is read once, here; a missing one has no keys. Any thread.
#pragma once

#include <QHash>
#include <QString>

class IniFile {
public:
    explicit IniFile(const QString& path);

    // At most `limit` characters, one pair of surrounding quotes removed; the fallback for a missing key.
    QString GetText(const QString& section, const QString& key, const QString& fallback = {},
                    int limit = 1023) const;

    // The number that the text begins with, 0 when there is none; the fallback for a missing or empty key.
    int GetInt(const QString& section, const QString& key, int fallback = 0) const;

private:
    QHash<QString, QString> values_;  // by "section/key" in folded case
};
