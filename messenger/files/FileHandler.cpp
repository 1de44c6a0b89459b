#include "messenger/files/FileHandler.h"

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "platform/Clock.h"

using namespace std::chrono_literals;

namespace {

constexpr int kNoServerCode = -999;

Json::Value MakeEvent(const char* kind, const char* what, const TransferTask& task) {
    Json::Value event;
    event["event"] = std::string(kind) + what;
    event["sessionId"] = task.fileCode.toStdString();
    event["fileName"] = task.fileName.toStdString();
    return event;
}

int GetPercent(const TransferTask& task) {
    return task.totalBytes > 0 ? static_cast<int>(task.bytesDone * 100 / task.totalBytes) : 0;
}

Json::Value MakeProgressEvent(const char* kind, const TransferTask& task) {
    const int64_t done = task.bytesDone;
    const double seconds = (TickMs() - task.startTick) / 1000.0;
    const double speed = seconds > 0 ? done / 1024.0 / seconds : 0;  // KiB in a second
    const int64_t left = task.totalBytes - done;
    Json::Value event = MakeEvent(kind, "Progress", task);
    event["percent"] = GetPercent(task);
    event["speed"] = speed;
    event["remaining"] = left > 0 && speed > 0 ? static_cast<int>(left / 1024.0 / speed) : 0;
    event["bytesSent"] = done;
    event["totalBytes"] = task.totalBytes.load();
    return event;
}

Json::Value MakeCompletedEvent(const char* kind, const TransferTask& task) {
    Json::Value event = MakeEvent(kind, "Completed", task);
    event["percent"] = 100;
    event["bytesSent"] = task.bytesDone.load();
    event["totalBytes"] = task.totalBytes.load();
    return event;
}

// What the program knows of an upload beside the server's answer.
void AddOwnFacts(Json::Value& result, const UploadTask& task, const QString& localPath) {
    if (!localPath.isEmpty()) result["localPath"] = localPath.toStdString();
    task.thumbnail.AddTo(result);
}

template <typename Tasks, typename Task>
bool Holds(const Tasks& tasks, const Task& task) {
    const auto found = tasks.find(task.fileCode);
    return found != tasks.end() && found->second.get() == &task;
}

}  // namespace

// What has arrived of a download stays for the next start.
CFileHandler::~CFileHandler() {
    for (const auto& [code, task] : uploads_) transfers_.Cancel(task->request);
    for (const auto& [code, task] : downloads_) transfers_.Cancel(task->request);
}

// What has arrived of a download goes with the user whose it was.
void CFileHandler::OnReset() {
    progressTimer_.Stop();
    retries_.clear();
    dialogs_.CloseAll();
    for (const auto& [code, task] : std::exchange(uploads_, {})) {
        task->state = TransferTask::State::Cancelled;
        transfers_.Cancel(task->request);
    }
    for (const auto& [code, task] : std::exchange(downloads_, {})) GiveUp(*task);
    originalImageRequests_.clear();
}

void CFileHandler::AddUpload(const Upload& task) {
    task->startTick = TickMs();
    uploads_[task->fileCode] = task;
    if (!progressTimer_.IsActive()) progressTimer_.StartRepeating(500ms);
}

void CFileHandler::AddDownload(const Download& task) {
    task->startTick = TickMs();
    downloads_[task->fileCode] = task;
    if (!progressTimer_.IsActive()) progressTimer_.StartRepeating(500ms);
}

bool CFileHandler::IsCurrent(const UploadTask& task) const {
    return Holds(uploads_, task);
}
bool CFileHandler::IsCurrent(const DownloadTask& task) const {
    return Holds(downloads_, task);
}

void CFileHandler::TellDownloadStarted(const TransferTask& task) const {
    bridge_->BroadcastEvent(JsonToCString(MakeEvent("fileDownload", "Started", task)));
}

void CFileHandler::TellProgress() {
    const auto hasNews = [](TransferTask& task) {
        return std::exchange(task.toldBytes, task.bytesDone.load()) != task.bytesDone && task.bytesDone > 0;
    };
    for (const auto& [code, task] : uploads_) {
        if (!hasNews(*task)) continue;
        bridge_->BroadcastEvent(JsonToCString(MakeProgressEvent("fileUpload", *task)));
        if (!task->repliesAtEnd || !task->context.HasCallbackId()) continue;
        Json::Value event;
        event["event"] = "uploadProgress";
        event["progress"] = GetPercent(*task);
        event["fileName"] = task->fileName.toStdString();
        event["callbackId"] = task->context.callbackId.toStdString();
        bridge_->BroadcastEvent(JsonToCString(event));
    }
    for (const auto& [code, task] : downloads_) {
        if (!hasNews(*task)) continue;
        if (task->isOriginalImage) {
            if (task->totalBytes > 0) TellOriginalImageProgress(*task, GetPercent(*task));
            continue;
        }
        bridge_->BroadcastEvent(JsonToCString(MakeProgressEvent("fileDownload", *task)));
        TellOldProgress(*task, GetPercent(*task));
    }
    if (uploads_.empty() && downloads_.empty()) progressTimer_.Stop();
}

// What pages heard before the events had their names.
void CFileHandler::TellOldProgress(const DownloadTask& task, int percent) const {
    Json::Value event;
    event["event"] = "downloadProgress";
    event["progress"] = percent;
    event["fileName"] = task.fileName.toStdString();
    event["sessionId"] = task.fileCode.toStdString();
    bridge_->BroadcastEvent(JsonToCString(event));
}

void CFileHandler::EndUpload(UploadTask& task) {
    uploads_.erase(task.fileCode);
    PassOnSession(task);
}

void CFileHandler::FinishUpload(const Upload& task, const std::string& answer) {
    if (!IsCurrent(*task)) return;
    EndUpload(*task);
    Json::Value result = ParseJsonUtf8(answer);
    if (task->repliesAtEnd) {
        if (!result.isObject()) result = SuccessAnswer();
        AddOwnFacts(result, *task, task->localPath);
        return Answer(task->context, result);
    }
    const QString localPath = task->localPath.isEmpty() ? task->filePath : task->localPath;
    if (!result.isObject() && (!localPath.isEmpty() || !task->thumbnail.url.isEmpty()))
        result = Json::objectValue;
    if (result.isObject()) AddOwnFacts(result, *task, localPath);
    task->bytesDone = task->totalBytes.load();
    Json::Value event = MakeCompletedEvent("fileUpload", *task);
    if (!result.isNull()) event["result"] = result;
    bridge_->BroadcastEvent(JsonToCString(event));
}

void CFileHandler::FailUpload(const Upload& task, const QString& message, int errorCode) {
    if (!IsCurrent(*task)) return;
    EndUpload(*task);
    if (task->repliesAtEnd) {
        return Refuse(task->context, errorCode ? errorCode : kNoServerCode, message);
    }
    const bool isOnlyCode = message.isEmpty() && errorCode != 0;
    const QString text = isOnlyCode ? QString("서버 업로드 실패 (errorCode=%1)").arg(errorCode) : message;
    Json::Value event = MakeEvent("fileUpload", "Failed", *task);
    event["errorCode"] = errorCode ? errorCode : -1;
    event["error"] = text.toStdString();
    bridge_->BroadcastEvent(JsonToCString(event));
}

void CFileHandler::FinishDownload(const Download& task, const QString& path) {
    if (!IsCurrent(*task)) return;
    downloads_.erase(task->fileCode);
    RecordSavedLocalPath(task->place, path);
    if (task->isOriginalImage) return FinishOriginalImage(*task, path);
    task->totalBytes = task->bytesDone.load();
    Json::Value event = MakeCompletedEvent("fileDownload", *task);
    event["path"] = path.toStdString();
    bridge_->BroadcastEvent(JsonToCString(event));
    TellOldProgress(*task, 100);

    Json::Value answer = SuccessAnswer();
    answer["path"] = answer["localPath"] = path.toStdString();
    answer["fileName"] = task->fileName.toStdString();
    answer["alreadyExists"] = false;
    Answer(task->context, answer);
}

void CFileHandler::FailDownload(const Download& task, const QString& message) {
    if (!IsCurrent(*task)) return;
    downloads_.erase(task->fileCode);
    if (task->isOriginalImage) return FailOriginalImage(*task);
    Json::Value event = MakeEvent("fileDownload", "Failed", *task);
    event["error"] = message.toStdString();
    bridge_->BroadcastEvent(JsonToCString(event));
    RefuseDownload(task->context, task->isSaveAs, -1, message);
}

void CFileHandler::AnswerSavedCopy(DownloadTask& task, const SavedCopy& copy) const {
    DebugLog("[FileDl] alreadyExists → 재다운로드 skip | code=" + task.fileCode.left(8) + " path='" +
             copy.path + "'");
    Json::Value answer = SuccessAnswer();
    answer["path"] = answer["localPath"] = copy.path.toStdString();
    answer["alreadyExists"] = true;
    Answer(task.context, answer);
    if (task.context.HasCallbackId()) return;
    TellDownloadStarted(task);
    task.bytesDone = task.totalBytes = copy.size;
    Json::Value event = MakeCompletedEvent("fileDownload", task);
    event["path"] = copy.path.toStdString();
    event["alreadyExists"] = true;
    bridge_->BroadcastEvent(JsonToCString(event));
}

// A page that has asked where to save a file hears of a failure in the answer.
void CFileHandler::RefuseDownload(const JsRequestContext& context, bool isSaveAs, int code,
                                  const QString& message) const {
    if (!isSaveAs) return Refuse(context, code, message);
    Json::Value answer = ErrorAnswer(code);
    answer["errorMessage"] = message.toStdString();
    answer["canceled"] = false;
    Answer(context, answer);
}
