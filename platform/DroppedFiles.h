// Where the files are that somebody has dropped on a page. Pages get to know names and contents only; to have
// the program work with the files themselves, they attach them to a message. UI thread.
#pragma once

#include <QStringList>

// While such a message is handled: a path for each object that the page has attached, in order. It is empty
// for what isn't a file that was just dropped there. At any other time there are none.
QStringList& DroppedPathList();
