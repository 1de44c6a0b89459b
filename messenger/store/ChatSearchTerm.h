// A keyword to be found in the messages of a room. Messages are HTML, and are read as people see them:
// without markup, whatever the case, each white space as one blank. A keyword that has only initial
// consonants (ㅎㄱ) finds the syllables that begin with them (한국). Any thread.
#pragma once

#include <QString>

class ChatSearchTerm {
public:
    explicit ChatSearchTerm(const QString& keyword);

    bool IsEmpty() const { return text_.isEmpty(); }  // finds nothing
    bool Matches(const QString& contents) const;

private:
    QString text_;  // one blank for each white space, in lower case
    bool choseongOnly_;
};

// What a message says without its markup: tags inside a word vanish, others become a blank. One of four such
// functions that differ on purpose: "Words" in docs/how-it-is-built.md compares them.
QString ChatSearchPlainText(const QString& contents);
