// How the data files of a previous program write texts. Any thread.
#pragma once

#include <string>

// The files have one record a line: breaks and tabs inside a text are written as "{\n}", "{\t}" and "{\r}".
std::string RestoreBreaks(std::string text);
