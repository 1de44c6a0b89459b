// What a start of the program was asked to do. UI thread.
#pragma once

#include <QString>
#include <QStringList>

// Given by who has put an earlier program's data into the folder "prevData". The messenger that runs takes it
// over.
inline constexpr char kImportPrevData[] = "--import-prev-data";

// The URL that the program was started with, by a link or a portal; empty when there is none.
QString FindLaunchUrl(const QStringList& arguments);

// The arguments for the log. A URL's query holds a ticket: nothing after the first "?" is shown.
QString MaskCommandLine(const QString& commandLine);
