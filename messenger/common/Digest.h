// Base64 and SHA-256 of a text's UTF-8 bytes. The account folders are named by them. Any thread.
#pragma once

#include <QString>
#include <initializer_list>
#include <string>
#include <string_view>

QString Base64OfText(const QString& text);

// 64 lower-case hexadecimal digits.
QString Sha256Hex(const QString& text);

// 12 hexadecimal digits that tell whether texts have changed, and keep no secret (FNV-1a, the byte 1 between
// the texts).
std::string MakeStableId(std::initializer_list<std::string_view> texts);
