// Numbers that somebody else wrote, in texts and in binary messages. Any thread.
#pragma once

#include <QString>
#include <cstdint>
#include <string>
#include <string_view>

// The whole number that the text begins with, 0 when there is none; one that an int can't hold becomes the
// nearest one.
int ParseIntOrZero(const QString& text);

// In so many bytes, the highest first.
void AppendBigEndian(std::string& bytes, uint64_t number, int size);
uint64_t ReadBigEndian(std::string_view bytes);
