// Where the copies of transferred files lie on this machine: which chat, note or attachment has which path is
// in the account's stores. Neither these nor the disk are waited for on the UI thread, which calls here.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <functional>
#include <string>

#include "platform/UiThread.h"

// What a file belongs to: a chat by its room and code, an attachment of a note by the note and its id, any
// other by its id alone.
struct FilePlace {
    std::string channelCode = {};
    std::string chatCode = {};
    std::string messageCode = {};
    std::string fileId = {};
};
FilePlace GetFilePlace(const Json::Value& request);  // members of these names

struct SavedCopy {
    QString path = {};         // as it was recorded; empty when it never was
    int64_t expectedSize = 0;  // 0: unknown
    int64_t size = -1;         // of the file that stands there now; -1: none does
    bool isFolder = false;

    bool HasOtherSize() const { return expectedSize > 0 && size >= 0 && size != expectedSize; }
    bool IsGood() const { return size > 0 && !HasOtherSize(); }
};

// Without a look at the disk, which may be a drive that is far away.
void FindRecordedCopy(UiAnchor::Target receiver, const FilePlace& place,
                      std::function<void(const SavedCopy&)> onFound);

// With a path, what stands there is looked at in place of what was recorded.
void FindSavedCopy(UiAnchor::Target receiver, const FilePlace& place,
                   std::function<void(const SavedCopy&)> onFound, const QString& path = {});

void RecordSavedLocalPath(const FilePlace& place, const QString& path);
