// Base64 and SHA-256 of a text's UTF-8 bytes. The account folders are named by them. Any thread.
#pragma once

#include <QString>

QString Base64OfText(const QString& text);

// 64 lower-case hexadecimal digits.
QString Sha256Hex(const QString& text);
