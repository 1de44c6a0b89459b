#include <QDateTime>
#include <QFileInfo>
#include <QUrl>
#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/files/FileHandler.h"
#include "messenger/files/UploadAnswers.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/MultipartForm.h"
#include "messenger/store/DbReply.h"

using namespace std::chrono_literals;

namespace {

constexpr int64_t kChunkSize = 5 * 1024 * 1024;
constexpr int kTries = 3;
constexpr int64_t kSeveralFiles = -1;
// After -1, a lost line, pages send the file again. A log would have changed each time.
constexpr int kFileChanged = -2;

using Session = UploadTask::Session;

int CountChunks(const UploadTask& task) {
    return static_cast<int>((task.totalBytes + kChunkSize - 1) / kChunkSize);
}

// For the server, which knows a file by its name and size.
bool AreAlike(const UploadTask& one, const UploadTask& other) {
    return one.fileName == other.fileName && one.totalBytes == other.totalBytes;
}

bool HasChanged(const UploadTask& task) {
    const QFileInfo file(task.filePath);
    return file.size() != task.totalBytes || file.lastModified().toMSecsSinceEpoch() != task.changedAt;
}

// The server's id of the upload isn't ours to trust.
QString GetPathOf(uint16_t route, const UploadTask& task) {
    return GetDefaultRestPath(route) + "/" + QString::fromLatin1(QUrl::toPercentEncoding(task.sessionId));
}

}  // namespace

void CFileHandler::uploadFileChunked(const JsRequestContext& asked, const Json::Value& request) {
    JsRequestContext context = asked;
    context.action = "uploadFile";  // whose answers pages without a callback id expect
    const QString path = JsonGetCString(request, "filePath");
    const QString fileCode = JsonGetCString(request, "fileCode");
    if (path.isEmpty() || fileCode.isEmpty()) return Refuse(context, -1, "filePath/fileCode 누락");
    if (httpClient_.GetOrigin().empty()) return Refuse(context, -1, "HTTP 클라이언트 없음");
    if (uploads_.count(fileCode)) return Refuse(context, -1, "이미 업로드 중");

    const Upload task = MakeUpload(context, path, request);
    task->fileCode = fileCode;
    AddUpload(task);
    LookAtFile(task, [=, this] {
        if (!IsCurrent(*task)) return;
        Json::Value answer = SuccessAnswer();
        answer["fileCode"] = fileCode.toStdString();
        Answer(context, answer);
        OpenUploadSession(task);
    });
}

// The one that is open already when this file was sent in part. Two files that are alike would be mixed in
// it, and one file for two rooms would arrive in the first alone: they take turns.
void CFileHandler::OpenUploadSession(const Upload& task) {
    const auto holder = std::ranges::find_if(uploads_, [&](const auto& upload) {
        return upload.second->session == Session::Held && AreAlike(*upload.second, *task);
    });
    if (holder != uploads_.end()) {
        task->session = Session::Awaited;
        if (holder->second->isHeld) PassOnSession(*holder->second);
        return;
    }
    task->session = Session::Held;
    task->sentChunks.clear();

    Json::Value body;
    body["fileName"] = task->fileName.toStdString();
    body["fileSize"] = task->totalBytes.load();
    body["chunkSize"] = kChunkSize;
    body["totalChunks"] = CountChunks(*task);
    const auto make = [=, this] {
        HttpRequest request = MakeUploadRequest("POST", GetDefaultRestPath(KelCommand::InitUpload));
        request.headers.emplace_back("Content-Type", "application/json");
        request.body = JsonToUtf8(body);
        return request;
    };
    SendStep(task, {make, "init 실패 (HTTP %d)", [=, this](const std::string& reply) {
                        task->sessionId = JsonGetCString(ParseJsonUtf8(reply), "sessionId");
                        if (task->sessionId.isEmpty()) return FailUpload(task, "sessionId 없음");
                        AskForChunks(task);
                    }});
}

// By one that has ended or is paused: nobody may ever resume it.
void CFileHandler::PassOnSession(UploadTask& holder) {
    if (holder.session != Session::Held) return;
    const auto next = std::ranges::find_if(uploads_, [&](const auto& upload) {
        return upload.second->session == Session::Awaited && AreAlike(*upload.second, holder);
    });
    if (next == uploads_.end()) return;
    holder.session = Session::None;
    OpenUploadSession(next->second);
}

// A file that was changed since its first try would arrive as a mixture.
bool CFileHandler::IsSessionOfThisFile(const UploadTask& task) {
    int64_t& changedAt = sessionFiles_.try_emplace(task.sessionId, task.changedAt).first->second;
    if (changedAt != task.changedAt) changedAt = kSeveralFiles;
    return changedAt == task.changedAt;
}

// A server that can't tell gets them all.
void CFileHandler::AskForChunks(const Upload& task) {
    if (!IsSessionOfThisFile(*task)) return SendNextChunk(task);
    const auto make = [=, this] {
        return MakeUploadRequest("GET", GetPathOf(KelCommand::GetUploadStatus, *task));
    };
    task->request = transfers_.Send(make, [=, this](const HttpAnswer& answer) {
        const Json::Value reply = GetUploadFailure(answer) ? Json::Value() : ParseJsonUtf8(answer.body);
        for (const Json::Value& chunk : JsonGetMember(reply, "completedChunks")) {
            const int index = chunk.isInt() ? chunk.asInt() : -1;
            if (index >= 0 && index < CountChunks(*task)) task->sentChunks.insert(index);
        }
        SendNextChunk(task);
    });
}

void CFileHandler::SendNextChunk(const Upload& task) {
    int index = 0;
    while (task->sentChunks.count(index)) ++index;
    if (index >= CountChunks(*task)) return CompleteUpload(task);
    task->isHeld = task->state == TransferTask::State::Paused;
    if (task->isHeld) return PassOnSession(*task);

    const int64_t offset = index * kChunkSize;
    const FormFile file{.name = QString("chunk_%1").arg(index),
                        .path = task->filePath,
                        .size = std::min(kChunkSize, task->totalBytes - offset),
                        .offset = offset};
    const FormTexts texts = {{"sessionId", CStringToUtf8String(task->sessionId)},
                             {"chunkIndex", std::to_string(index)}};
    const int64_t sentBefore = std::min<int64_t>(task->sentChunks.size() * kChunkSize, task->totalBytes);
    const auto make = [=, this] {
        HttpRequest request = MakeUploadRequest("POST", GetDefaultRestPath(KelCommand::UploadChunk));
        SetMultipartForm(request, texts, file, [=](int64_t sent) {
            task->bytesDone = std::min<int64_t>(sentBefore + sent, task->totalBytes);
        });
        return request;
    };
    SendStep(task, {make, QString("청크 %1 업로드 실패").arg(index), [=, this](const std::string&) {
                        task->sentChunks.insert(index);
                        SendNextChunk(task);
                    }});
}

// A file that was changed on the way has arrived as a mixture.
void CFileHandler::CompleteUpload(const Upload& task) {
    RunDetachedWithReply(
        GetSession(), [task] { return HasChanged(*task); },
        [=, this](bool hasChanged) {
            if (!IsCurrent(*task)) return;
            hasChanged ? FailUpload(task, "전송 중 파일이 변경됨", kFileChanged) : AskForCompletion(task);
        });
}

void CFileHandler::AskForCompletion(const Upload& task) {
    const auto make = [=, this] {
        return MakeUploadRequest("POST", GetPathOf(KelCommand::CompleteUpload, *task));
    };
    SendStep(task, {make, "complete 실패 (HTTP %d)", [=, this](const std::string& reply) {
                        sessionFiles_.erase(task->sessionId);
                        FinishUpload(task, reply);
                    }});
}

HttpRequest CFileHandler::MakeUploadRequest(const std::string& method, const QString& path) const {
    return transfers_.MakeRequest(method, path).value_or(HttpRequest());
}

// What has failed is tried again a little later: the line breaks now and then.
void CFileHandler::SendStep(const Upload& task, const UploadStep& step, int tries) {
    task->request = transfers_.Send(step.make, [=, this](const HttpAnswer& answer) {
        const auto failure = GetUploadFailure(answer);
        if (!failure) return step.onDone(answer.body);
        if (tries < kTries) return TryAgainLater(task, step, tries);
        const bool hasServersWord = answer.status == 200 && !failure->message.isEmpty();
        const QString ours = QString(step.failure).replace("%d", QString::number(answer.status));
        FailUpload(task, hasServersWord ? failure->message : ours, failure->code);
    });
}

void CFileHandler::TryAgainLater(const Upload& task, const UploadStep& step, int tries) {
    retries_.erase(task->fileCode);
    const auto tryAgain = [=, this] {
        if (IsCurrent(*task)) SendStep(task, step, tries + 1);
    };
    retries_.try_emplace(task->fileCode, tryAgain).first->second.StartOnce(tries * 1s);
}

// None of the three answers: the events tell.
void CFileHandler::pauseUpload(const JsRequestContext&, const Json::Value& request) {
    const auto found = uploads_.find(JsonGetCString(request, "fileCode"));
    if (found != uploads_.end()) found->second->state = TransferTask::State::Paused;
}

void CFileHandler::resumeUpload(const JsRequestContext&, const Json::Value& request) {
    const auto found = uploads_.find(JsonGetCString(request, "fileCode"));
    if (found == uploads_.end()) return;
    const Upload task = found->second;
    task->state = TransferTask::State::Running;
    if (!std::exchange(task->isHeld, false)) return;
    task->session == Session::Held ? SendNextChunk(task) : OpenUploadSession(task);
}

void CFileHandler::cancelUpload(const JsRequestContext&, const Json::Value& request) {
    const auto found = uploads_.find(JsonGetCString(request, "fileCode"));
    if (found == uploads_.end()) return;
    const Upload task = found->second;
    transfers_.Cancel(task->request);
    FailUpload(task, "취소됨");
}
