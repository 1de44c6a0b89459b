// Lets failed expectations show Qt's texts as text. Included in every test file by the build.
#pragma once

#include <QByteArray>
#include <QString>
#include <ostream>

inline void PrintTo(const QByteArray& text, std::ostream* out) {
    *out << '"' << text.toStdString() << '"';
}
inline void PrintTo(const QString& text, std::ostream* out) {
    PrintTo(text.toUtf8(), out);
}
