// Where the features put files of their own, and how these are called. A folder is made when it is asked for;
// when that fails its path is empty, and so is that of a file in it. Any thread.
#pragma once

#include <QString>

// Files that are good while the program works with them.
QString GetAppTempFolder();
QString GetCaptureTempFolder();

// A new name at each call; the extension begins with its dot.
QString MakeTempFilePath(const QString& prefix, const QString& extension);

// The same name for the same download, so that it can go on where it stopped.
QString MakePartialDownloadPath(const QString& key);
