#include "platform/IniFile.h"

#include <QFile>
#include <QTextStream>

#include "platform/Numbers.h"

namespace {

QString NameOf(const QString& section, const QString& key) {
    return (section + '/' + key).toCaseFolded();
}

QString WithoutQuotes(const QString& value) {
    const bool quoted =
        value.size() >= 2 && (value.front() == '"' || value.front() == '\'') && value.front() == value.back();
    return quoted ? value.mid(1, value.size() - 2) : value;
}

}  // namespace

IniFile::IniFile(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return;

    QTextStream lines(&file);  // UTF-8, or what its byte-order mark says
    QString section;
    while (!lines.atEnd()) {
        const QString line = lines.readLine().trimmed();
        const qsizetype equals = line.indexOf('=');
        if (line.startsWith('[')) {
            section = line.mid(1, line.indexOf(']') - 1).trimmed();
        } else if (equals > 0 && !line.startsWith(';')) {
            const QString name = NameOf(section, line.left(equals).trimmed());
            if (!values_.contains(name)) values_[name] = WithoutQuotes(line.mid(equals + 1).trimmed());
        }
    }
}

QString IniFile::GetText(const QString& section, const QString& key, const QString& fallback,
                         int limit) const {
    return values_.value(NameOf(section, key), fallback).left(limit);
}

int IniFile::GetInt(const QString& section, const QString& key, int fallback) const {
    const QString text = GetText(section, key);
    return text.isEmpty() ? fallback : ParseIntOrZero(text);
}
