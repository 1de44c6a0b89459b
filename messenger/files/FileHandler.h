// Moves files between the user's disk, the pages and the servers. Pages name a transfer by its file code, may
// pause, resume and cancel it, and hear in events how it gets on.
//
// No transfer has a thread of its own: the transfer client streams, and tells here on the UI thread what
// became of each request. Only the task's counters are written where the bytes go by. Whatever works on a
// disk for long runs on a thread for that (RunDetachedWithReply). The bridge owns the handler. UI thread.
//
// A topic a file: what all transfers tell the pages in FileHandler.cpp, .Uploads.cpp (one file, one request,
// and the profile photo), .ChunkedUploads.cpp, .Picking.cpp (where files to send come from), .Downloads.cpp,
// .LocalFiles.cpp (saved copies: download, open, show) and .Originals.cpp (photos in full size).
#pragma once

#include <QString>
#include <atomic>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "messenger/directory/UserDirectory.h"
#include "messenger/files/ChatThumbnail.h"
#include "messenger/files/LocalCopies.h"
#include "messenger/files/UploadChunkStore.h"
#include "messenger/net/HttpClient.h"
#include "messenger/net/MultipartForm.h"
#include "messenger/net/TransferClient.h"
#include "messenger/page/FileDialogs.h"
#include "messenger/page/ICommandHandler.h"
#include "platform/Timer.h"

class PartialFile;

// One transfer. The handler's list holds it until it has ended, and so do the functions that stream its
// bytes.
struct TransferTask {
    QString fileCode;
    QString fileName;  // as the page gave it
    std::atomic<int64_t> bytesDone = 0;
    std::atomic<int64_t> totalBytes = -1;  // -1: unknown
    int64_t startTick = 0;

    enum class State { Running, Paused, Cancelled } state = State::Running;
    CTransferClient::Id request = 0;  // that is under way
    int64_t toldBytes = -1;           // with the last progress event
};

struct UploadTask : TransferTask {
    QString filePath;

    // In one request:
    QString purpose;  // "chat", "message-inline" (a picture in a note), "filebox" or another
    std::string folderCode;
    bool isTemporary = false;  // ours to keep or to delete afterwards

    // In chunks:
    int64_t changedAt = 0;                                               // the file, as its system tells it
    enum class Session { None, Awaited, Held } session = Session::None;  // the server's for such a file
    QString sessionId;
    std::set<int> sentChunks;
    bool isHeld = false;  // paused before the next chunk

    // The page's request is answered only at the end, and no event tells it.
    bool repliesAtEnd = false;
    JsRequestContext context;

    // What came of it beside the server's answer.
    QString localPath;  // where the file lies now
    ChatThumbnail thumbnail;
};

struct DownloadTask : TransferTask {
    QString url;
    QString partPath;        // empty until we know what there is of an earlier try
    QString forcedSavePath;  // that the user chose; else it lands in the download folder
    FilePlace place;
    bool isSaveAs = false;
    bool isOriginalImage = false;  // pages hear of it in events of its own
    bool isArrived = false;        // nobody can pause or cancel it any more
    JsRequestContext context;
};

class CFileHandler final : public ICommandHandler {
public:
    // All of them outlive it.
    CFileHandler(CTransferClient& transfers, CHttpClient& httpClient, const CUserDirectory& people,
                 CUploadChunkStore& chunkStore)
        : transfers_(transfers), httpClient_(httpClient), people_(people), chunkStore_(chunkStore) {}
    ~CFileHandler() override;

    // ---- The pages' commands, named like their actions

    void uploadFile(const JsRequestContext& context, const Json::Value& request);
    void uploadProfilePhoto(const JsRequestContext& context, const Json::Value& request);
    void deleteProfilePhoto(const JsRequestContext& context, const Json::Value& request);

    void uploadFileChunked(const JsRequestContext& context, const Json::Value& request);
    void pauseUpload(const JsRequestContext& context, const Json::Value& request);
    void resumeUpload(const JsRequestContext& context, const Json::Value& request);
    void cancelUpload(const JsRequestContext& context, const Json::Value& request);

    void pickFile(const JsRequestContext& context, const Json::Value& request);
    void resolveDroppedFiles(const JsRequestContext& context, const Json::Value& request);

    void downloadFileResumable(const JsRequestContext& context, const Json::Value& request);
    void pauseDownload(const JsRequestContext& context, const Json::Value& request);
    void resumeDownload(const JsRequestContext& context, const Json::Value& request);
    void cancelDownload(const JsRequestContext& context, const Json::Value& request);

    void downloadFile(const JsRequestContext& context, const Json::Value& request);
    void saveAs(const JsRequestContext& context, const Json::Value& request);
    void saveImageFile(const JsRequestContext& context, const Json::Value& request);
    void openFile(const JsRequestContext& context, const Json::Value& request);
    void openFileLocation(const JsRequestContext& context, const Json::Value& request);
    void checkFileExists(const JsRequestContext& context, const Json::Value& request);
    void relocateFiles(const JsRequestContext& context, const Json::Value& request);

    void getOriginalImage(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    using Upload = std::shared_ptr<UploadTask>;
    using Download = std::shared_ptr<DownloadTask>;

    // ---- What all transfers tell the pages. A task that is no longer in the list has ended: nothing is
    // told.

    void AddUpload(const Upload& task);
    void AddDownload(const Download& task);
    bool IsCurrent(const UploadTask& task) const;
    bool IsCurrent(const DownloadTask& task) const;

    void EndUpload(UploadTask& task);
    // The server's answer to the last request, as it came.
    void FinishUpload(const Upload& task, const std::string& answer);
    // 0: no server has said why.
    void FailUpload(const Upload& task, const QString& message, int errorCode = 0);
    void FinishDownload(const Download& task, const QString& path);
    void FailDownload(const Download& task, const QString& message);
    void AnswerSavedCopy(DownloadTask& task, const SavedCopy& copy) const;  // in place of a download

    void RefuseDownload(const JsRequestContext& context, bool isSaveAs, int code,
                        const QString& message) const;
    void TellDownloadStarted(const TransferTask& task) const;
    void TellProgress();
    void TellOldProgress(const DownloadTask& task, int percent) const;

    // ---- Uploads

    Upload MakeUpload(const JsRequestContext& context, const QString& path, const Json::Value& request) const;
    void LookAtFile(const Upload& task, std::function<void()> onFound);
    void BeginUpload(const Upload& task);
    HttpRequest MakeFormRequest(uint16_t route, const FormTexts& texts, const FormFile& file,
                                std::function<void(int64_t sent)> onRead = {}) const;
    void OnUploaded(const Upload& task, const HttpAnswer& answer);
    void KeepLocalCopy(const Upload& task, const std::string& reply);
    void ChangePhoto(const JsRequestContext& context, CHttpRequest request);

    // ---- Where files to send come from

    void StartBase64Upload(const JsRequestContext& context, const Json::Value& request);
    // {"files": [...]}, as the function describes them, which may look at the disk.
    void AnswerWhenDescribed(const JsRequestContext& context, const std::function<Json::Value()>& describe);

    // ---- Uploads in chunks: each step begins the next one

    struct UploadStep {
        std::function<HttpRequest()> make;
        QString failure;  // for the page; "%d" stands for the HTTP status
        std::function<void(const std::string& reply)> onDone;
    };
    void OpenUploadSession(const Upload& task);
    void PassOnSession(UploadTask& holder);
    void AskForChunks(const Upload& task);
    bool IsSessionOfThisFile(const UploadTask& task);
    void SendNextChunk(const Upload& task);
    void CompleteUpload(const Upload& task);
    void AskForCompletion(const Upload& task);
    HttpRequest MakeUploadRequest(const std::string& method, const QString& path) const;
    void SendStep(const Upload& task, const UploadStep& step, int tries = 1);
    void TryAgainLater(const Upload& task, const UploadStep& step, int tries);

    // ---- Downloads

    Download MakeDownload(const JsRequestContext& context, const Json::Value& request) const;
    void StartDownload(const Download& task);  // refuses it where it can't be
    void RequestDownload(const Download& task);
    void OnDownloadAnswer(const Download& task, const std::shared_ptr<PartialFile>& part,
                          const HttpAnswer& answer);
    void SaveDownload(const Download& task, const std::shared_ptr<PartialFile>& part,
                      const HttpAnswer& answer);
    Download FindDownload(const Json::Value& request) const;
    void GiveUp(DownloadTask& task);

    // ---- Saved copies

    QString GetUrlOfFile(const Json::Value& request) const;
    void DownloadDataUrl(const JsRequestContext& context, const Json::Value& request);
    // Both functions get a path and work with what lies there: the first on a thread, which returns where it
    // has put the file; the second here, when that has succeeded.
    void SaveDataUrl(const JsRequestContext& context, const std::string& dataUrl,
                     const std::function<QString(const QString& path)>& putIntoPlace,
                     const std::function<void(const QString& path)>& onSaved);

    // ---- Photos in full size

    void AwaitOriginalImage(const JsRequestContext& context, const DownloadTask& image);
    void TellOriginalImageProgress(const DownloadTask& image, int percent) const;
    void FinishOriginalImage(const DownloadTask& image, const QString& path);
    void FailOriginalImage(const DownloadTask& image);
    void TellOriginalImage(const std::vector<QString>& downloadIds, Json::Value event) const;

    CTransferClient& transfers_;
    CHttpClient& httpClient_;
    const CUserDirectory& people_;
    CUploadChunkStore& chunkStore_;

    std::map<QString, Upload> uploads_;  // by file code
    std::map<QString, Download> downloads_;
    std::set<QString> unsentFiles_;            // temporary ones that the page may try to send again
    std::map<QString, Timer> retries_;         // of steps that have failed, by file code
    std::map<QString, int64_t> sessionFiles_;  // when the file of a server's session was changed

    std::map<QString, std::vector<QString>> originalImageRequests_;  // their download ids, by file code

    FileDialogs dialogs_;
    Timer progressTimer_{[this] { TellProgress(); }};
};
