// What pages hand over piece by piece because it has no path on the disk: a pasted picture, a file of a web
// page. Each becomes a temporary file; committed, it waits here for whoever sends it on, known by its path.
// What nobody fetches is deleted after a while, and everything with the session. The bridge owns the store.
// UI thread.
#pragma once

#include <QString>

class CUploadChunkStore {
public:
    // Takes a committed file out of the store: from here on it is the caller's to move or delete. False when
    // it isn't one of the store's.
    bool Consume(const QString& nativeTempId);
};
