// Text between the three forms it has here: QString in the program, UTF-8 in files, databases and on the
// wire, and the pieces of both. Any thread.
#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <optional>
#include <string>
#include <string_view>

// Up to the first NUL; a leading byte-order mark is left out.
std::string CStringToUtf8String(const QString& text);

// Up to the first NUL; a leading byte-order mark stays, malformed bytes become U+FFFD.
QString Utf8StringToCString(const std::string& utf8);

// All bytes, NULs included.
QString Utf8ToCStringJson(const std::string& utf8);

// Overwrite a text that held a secret, then empty it. What others share stays theirs.
void SecureWipeCString(QString& text);
void SecureWipeString(std::string& text);

// Without the spaces, tabs and line breaks at both ends: a part of this text.
std::string_view TrimBlanks(std::string_view text);

// "a,b," gives a, b and an empty part; an empty text gives none.
QStringList SplitByChar(const QString& text, QChar separator);

// At most maxParts parts, the last one holding the rest; 0 = no limit.
QStringList SplitByString(const QString& text, const QString& separator, int maxParts = 0);

// The first entry of a setting that may list several: the text before the first comma (unless the text begins
// with it), trimmed.
QString FirstCommaItem(const QString& text);

// "…,BASE64" or the text alone; white space in it doesn't matter. Nothing when it holds anything else.
std::optional<QByteArray> DecodeBase64(const std::string& text);
