// What pages hand over piece by piece because it has no path on the disk: a pasted picture, a file of a web
// page. Each becomes a temporary file; committed, it waits here for whoever sends it on, known by its path.
// What nobody fetches is deleted after a while, and everything with the session.
//
// The bridge owns the store. UI thread. The files are written on a lane of the stores, one part after the
// other, however many a page sends at once.
#pragma once

#include <json/value.h>

#include <QString>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "messenger/page/JsRequestContext.h"
#include "platform/UiThread.h"

class ChunkFile;

class CUploadChunkStore {
public:
    CUploadChunkStore();
    ~CUploadChunkStore();

    // What the page gets: an "errorCode", and with 0 the result.
    using Reply = std::function<void(const Json::Value& answer)>;

    // A file of this size will come, in chunks as large as the page wishes (0: as it suits the store), within
    // limits: "transferId" and "chunkSize". A window may have eight under way.
    void Begin(WindowId owner, int64_t fileSize, int64_t chunkSize, Reply reply);

    // Chunks come in order; one that was there already is written again. "index" and "received", the bytes
    // so far.
    struct Part {
        int64_t index = -1;
        int64_t offset = -1;
        int64_t size = -1;
        std::string base64 = {};
    };
    void WritePart(const QString& transferId, Part part, Reply reply);

    // The page has handed over so much. If it is all there, "nativeTempId" is the file's path, the same one
    // each time; else the transfer has ended.
    struct Total {
        int64_t fileSize = -1;
        int64_t chunks = -1;
    };
    void Commit(const QString& transferId, const Total& total, Reply reply);

    void Abort(const QString& transferId);

    // Takes a committed file out of the store: from here on it is the caller's to move or delete. False when
    // it isn't one of the store's.
    bool Consume(const QString& nativeTempId);

    void Clear();

private:
    struct Transfer {
        WindowId owner = kMainWindow;
        int64_t lastActivity = 0;
        std::shared_ptr<ChunkFile> file;
        QString committedPath = {};  // empty until then
    };
    using Transfers = std::map<QString, Transfer>;  // by transfer id

    int CountTransfersOf(WindowId owner) const;
    void OnCommitted(const QString& transferId, const QString& path, const Reply& reply);
    void SweepIdle();
    void Drop(Transfers::iterator transfer);

    Transfers transfers_;
    std::optional<UiAnchor> session_;
};
