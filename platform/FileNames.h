// Names for files and folders that come to lie beside the user's own: none of those is ever replaced. For
// worker threads.
#pragma once

#include <QString>
#include <functional>

// The beginning of a text that takes no more bytes, in whole letters.
QString CutToBytes(QString text, qsizetype bytes);

// One name from its parts, which may be empty: "report", " (2)" and ".pdf". The stem is cut where a file
// system would find the name too long; an extension that is no short one counts as its end.
QString JoinFileName(const QString& stem, const QString& addition, const QString& extension);

// The first of "report.pdf", "report (2).pdf" and so on that `take` has got hold of; behind a hundred of
// them, one that is free. Empty when it fails where nothing is in its way.
QString TakeFreeName(const QString& folder, const QString& stem, const QString& extension,
                     const std::function<bool(const QString& path)>& take);

// Moves a file or a folder within one disk. False, with the reason in errno, when it can't: EEXIST when
// something is there, EXDEV when that is another disk.
bool RenameWithoutReplacing(const QString& from, const QString& to);
