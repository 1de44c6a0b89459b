// White space as people see it, in any script: what separates words in a search. Any thread.
#pragma once

#include <QString>

// One UTF-16 unit.
bool IsUnicodeSpace(QChar unit);

// Every run of white space becomes one blank, at the ends too.
QString CollapseWhitespace(const QString& text);

QString TrimUnicodeSpace(const QString& text);
