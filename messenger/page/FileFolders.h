// Where the features put files of their own, and how these are called. A folder is made when it is asked for;
// when that fails its path is empty, and so is that of a file in it. Any thread.
#pragma once

#include <QString>
#include <string>

// Files that are good while the program works with them.
QString GetAppTempFolder();
QString GetCaptureTempFolder();

// Deletes what nobody has written to for 30 days in the first one: transfers that were given up. For worker
// threads.
void DeleteAbandonedTempFiles();

// A new name at each call; the extension begins with its dot.
QString MakeTempFilePath(const QString& prefix, const QString& extension);

// Whether the file lies in that folder: what a page may have moved or deleted. Waits for the disk.
bool IsInAppTempFolder(const QString& path);

// The same name for the same download, so that it can go on where it stopped.
QString MakePartialDownloadPath(const QString& key);

// Where received files land, for the user to find. The company may have a drive for them (app.ini, section
// "downloadRoots"). Waits for the disk, which can be far away: not for the UI thread.
QString GetDownloadFolder(const QString& companyCode);

// A name that others have chosen, made fit to be one file's in whatever folder: nothing in it leads
// elsewhere, and it isn't longer than a file system takes. Number and extension stay.
QString CleanFileName(const QString& name);

// Moves the file into the folder under this name, or under the first free one of "report (2).pdf" and so on.
// No file is ever replaced. Returns the new path, empty when it can't be moved; then the file stays. For
// worker threads.
QString MoveToFreeName(const QString& path, const QString& folder, const QString& name);

// Puts a file where the user wanted it, in place of whatever stands there. For worker threads.
bool MoveOver(const QString& path, const QString& target);

// "…,BASE64" or the text alone. False with the reason, for the page, when nothing whole was written. For
// worker threads.
bool DecodeBase64ToFile(const std::string& text, const QString& path, QString& error);
