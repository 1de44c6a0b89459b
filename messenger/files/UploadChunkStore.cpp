#include "messenger/files/UploadChunkStore.h"

#include <QFile>
#include <QUuid>
#include <algorithm>
#include <utility>

#include "messenger/common/Log.h"
#include "messenger/page/Answers.h"
#include "messenger/page/FileFolders.h"
#include "messenger/store/DbReply.h"
#include "platform/Clock.h"

namespace {

constexpr int64_t kUsualChunk = 512 * 1024;
constexpr int64_t kSmallestChunk = 64 * 1024;
constexpr int64_t kLargestChunk = 8 * 1024 * 1024;
constexpr int kMaxTransfersOfWindow = 8;
constexpr int64_t kIdleMs = 10 * 60 * 1000;

constexpr auto kLane = DBQueue::Lane::General;

int64_t ClampChunkSize(int64_t wanted) {
    return wanted < 1 ? kUsualChunk : std::clamp(wanted, kSmallestChunk, kLargestChunk);
}

Json::Value WithResult(const char* name, const Json::Value& value) {
    Json::Value answer = SuccessAnswer();
    answer[name] = value;
    return answer;
}

void Log(const QString& what, const QString& transferId, const QString& more = {}) {
    DebugLog("[UploadChunk] " + what + " " + transferId.left(8) + more);
}

}  // namespace

// A temporary file that grows chunk by chunk, and is deleted with this object unless somebody has taken it.
// Only the lane's jobs touch it until it is committed.
class ChunkFile {
public:
    ChunkFile(int64_t fileSize, int64_t chunkSize)
        : fileSize_(fileSize),
          chunkSize_(chunkSize),
          chunks_(std::max<int64_t>(1, (fileSize + chunkSize - 1) / chunkSize)) {}
    ~ChunkFile() {
        if (file_.fileName().isEmpty()) return;
        file_.close();
        file_.remove();
    }

    Json::Value Create(const QString& transferId) {
        const QString folder = GetAppTempFolder();
        if (folder.isEmpty()) return ErrorAnswer(-3, "temp dir unavailable");
        file_.setFileName(folder + "/morvane_chunk_" + transferId + ".tmp");
        if (!file_.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) {
            return ErrorAnswer(-3, "temp create failed (" + file_.errorString() + ")");
        }
        Json::Value answer = WithResult("transferId", transferId.toStdString());
        answer["chunkSize"] = chunkSize_;
        return answer;
    }

    Json::Value Write(const CUploadChunkStore::Part& part) {
        if (part.index >= chunks_) return ErrorAnswer(-1, "index out of range");
        if (part.index > receivedChunks_) {
            Json::Value answer = ErrorAnswer(-4, "unexpected index");
            answer["expectedIndex"] = receivedChunks_;
            return answer;
        }
        const int64_t offset = part.index * chunkSize_;
        const int64_t size = std::min(chunkSize_, fileSize_ - offset);
        if (part.offset != offset || part.size != size) {
            return ErrorAnswer(-1, QString("offset/size mismatch (want %1/%2, got %3/%4)")
                                       .arg(offset)
                                       .arg(size)
                                       .arg(part.offset)
                                       .arg(part.size));
        }
        if (const Json::Value problem = WriteBytes(part); !problem.isNull()) return problem;
        if (part.index == receivedChunks_) {
            ++receivedChunks_;
            receivedBytes_ += size;
        }
        Json::Value answer = WithResult("index", part.index);
        answer["received"] = receivedBytes_;
        return answer;
    }

    // The file's path when it is all there.
    QString Complete(const CUploadChunkStore::Total& claimed) {
        const bool isWhole = claimed.chunks == chunks_ && claimed.fileSize == fileSize_ &&
                             receivedChunks_ == chunks_ && receivedBytes_ == fileSize_;
        file_.close();
        return isWhole && file_.error() == QFile::NoError ? file_.fileName() : QString();
    }

    void Keep() { file_.setFileName({}); }

private:
    // What went wrong, or null.
    Json::Value WriteBytes(const CUploadChunkStore::Part& part) {
        if (part.size == 0) return {};  // an empty file's only chunk
        const auto bytes = QByteArray::fromBase64Encoding(QByteArray::fromStdString(part.base64),
                                                          QByteArray::AbortOnBase64DecodingErrors);
        if (!bytes || bytes.decoded.isEmpty()) return ErrorAnswer(-1, "base64 decode failed");
        if (bytes.decoded.size() != part.size) {
            return ErrorAnswer(
                -1,
                QString("decoded size mismatch (want %1, got %2)").arg(part.size).arg(bytes.decoded.size()));
        }
        if (file_.seek(part.offset) && file_.write(bytes.decoded) == part.size) return {};
        return ErrorAnswer(-3, "write failed (" + file_.errorString() + ")");
    }

    QFile file_;
    const int64_t fileSize_;
    const int64_t chunkSize_;
    const int64_t chunks_;
    int64_t receivedChunks_ = 0;
    int64_t receivedBytes_ = 0;
};

CUploadChunkStore::CUploadChunkStore() : session_(std::in_place) {}
CUploadChunkStore::~CUploadChunkStore() {
    Clear();
}

void CUploadChunkStore::Begin(WindowId owner, int64_t fileSize, int64_t chunkSize, Reply reply) {
    SweepIdle();
    if (CountTransfersOf(owner) >= kMaxTransfersOfWindow) {
        return reply(ErrorAnswer(-6, "too many transfers"));
    }
    const QString transferId = QUuid::createUuid().toString(QUuid::WithoutBraces);
    const auto file = std::make_shared<ChunkFile>(fileSize, ClampChunkSize(chunkSize));
    transfers_[transferId] = {.owner = owner, .lastActivity = TickMs(), .file = file};
    Log("begin", transferId, QString(" size=%1").arg(fileSize));
    PostDbJobWithReply(
        session_->GetTarget(), kLane, [=] { return file->Create(transferId); },
        [=, this](const Json::Value& answer) {
            if (answer["errorCode"] != 0) Abort(transferId);
            reply(answer);
        });
}

void CUploadChunkStore::WritePart(const QString& transferId, Part part, Reply reply) {
    const auto found = transfers_.find(transferId);
    if (found == transfers_.end() || !found->second.committedPath.isEmpty()) {
        return reply(ErrorAnswer(-2, "unknown transferId"));
    }
    found->second.lastActivity = TickMs();
    PostDbJobWithReply(
        session_->GetTarget(), kLane,
        [file = found->second.file, part = std::move(part)] { return file->Write(part); }, std::move(reply));
}

void CUploadChunkStore::Commit(const QString& transferId, const Total& total, Reply reply) {
    SweepIdle();
    const auto found = transfers_.find(transferId);
    if (found == transfers_.end()) return reply(ErrorAnswer(-2, "unknown transferId"));
    const QString committedPath = found->second.committedPath;
    if (!committedPath.isEmpty()) return reply(WithResult("nativeTempId", committedPath.toStdString()));
    PostDbJobWithReply(
        session_->GetTarget(), kLane, [file = found->second.file, total] { return file->Complete(total); },
        [=, this](const QString& path) { OnCommitted(transferId, path, reply); });
}

void CUploadChunkStore::OnCommitted(const QString& transferId, const QString& path, const Reply& reply) {
    const auto found = transfers_.find(transferId);
    if (found == transfers_.end()) return reply(ErrorAnswer(-2, "unknown transferId"));
    if (path.isEmpty()) {
        Log("commit 불일치", transferId);
        Drop(found);
        return reply(ErrorAnswer(-1, "chunk size mismatch"));
    }
    Log("commit", transferId, " → " + path);
    found->second.committedPath = path;
    found->second.lastActivity = TickMs();
    reply(WithResult("nativeTempId", path.toStdString()));
}

void CUploadChunkStore::Abort(const QString& transferId) {
    const auto found = transfers_.find(transferId);
    if (found == transfers_.end()) return;
    Log("abort", transferId);
    Drop(found);
}

bool CUploadChunkStore::Consume(const QString& nativeTempId) {
    if (nativeTempId.isEmpty()) return false;
    const auto found = std::ranges::find_if(
        transfers_, [&](const auto& transfer) { return transfer.second.committedPath == nativeTempId; });
    if (found == transfers_.end()) return false;
    Log("consume", found->first);
    found->second.file->Keep();
    transfers_.erase(found);
    return true;
}

void CUploadChunkStore::Clear() {
    session_.emplace();
    while (!transfers_.empty()) Drop(transfers_.begin());
}

int CUploadChunkStore::CountTransfersOf(WindowId owner) const {
    return std::ranges::count_if(transfers_, [&](const auto& transfer) {
        return transfer.second.owner == owner && transfer.second.committedPath.isEmpty();
    });
}

void CUploadChunkStore::SweepIdle() {
    const int64_t now = TickMs();
    for (auto transfer = transfers_.begin(); transfer != transfers_.end();) {
        const auto next = std::next(transfer);
        if (now - transfer->second.lastActivity >= kIdleMs) Drop(transfer);
        transfer = next;
    }
}

// The last one to hold the file deletes it: this job, or one that writes there now.
void CUploadChunkStore::Drop(Transfers::iterator transfer) {
    PostDbJob(kLane, [file = std::move(transfer->second.file)] {});
    transfers_.erase(transfer);
}
