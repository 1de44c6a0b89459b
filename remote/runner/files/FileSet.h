// The files and folders that somebody has chosen, as a set that can be sent. Waits for the disk.
#pragma once

#include <QStringList>
#include <string>

#include "remote/runner/files/Container.h"

namespace rcfile {

enum class CollectFault {
    None,
    TooLarge,           // for a container
    TooManyEntries,     // for a container
    WrongName,          // the other end would refuse it, perhaps only beside one that differs by case
    DuplicateTopLevel,  // two chosen ones have the same name
    Unreadable,         // or nothing is left to send
};

struct CollectedEntries {
    CollectFault fault = CollectFault::None;
    Manifest manifest;  // only without a fault
};

// Folders with all that is in them. Links are left out, and what else is neither a folder nor a file.
CollectedEntries CollectEntries(const QStringList& paths);

// The same as long as names, sizes and times of the files are.
std::string FileSetFingerprint(const Manifest& manifest);

}  // namespace rcfile
