// What people read in a message that a page wrote, and the links in it. Any thread.
#pragma once

#include <QString>
#include <QStringList>

// Without the "[전달] …:" of those who passed it on.
QString StripForwardPrefix(const QString& text);

// Without the tags, each of which becomes a blank. `isHtml`: the message says so itself; other texts are
// taken for HTML when they look like it. One of four such functions that differ on purpose: "Words" in
// docs/how-it-is-built.md compares them.
QString HtmlToPlainText(const QString& text, bool isHtml);

// The addresses of web pages, each once, in the order in which they stand there.
QStringList ExtractUrls(const QString& text);

// Without the 📊 with which pages head the question of a vote.
QString StripPollEmoji(const QString& text);

// At most this many UTF-16 units, and no half character at the end.
QString TruncateText(const QString& text, qsizetype length);
