#include <QFile>
#include <QFileInfo>
#include <QUrl>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/files/FileHandler.h"
#include "messenger/files/PartialFile.h"
#include "messenger/page/FileFolders.h"
#include "messenger/store/DbReply.h"

using State = TransferTask::State;

namespace {

constexpr int kBusy = -3;

// Gone at once for who downloads the same again; a large one takes its time, for which nobody waits.
void DropPartialFile(const QString& path) {
    const QString dropped = MakeTempFilePath("dropped", ".part");
    if (QFile::rename(path, dropped)) StartDetachedJobThread([dropped] { QFile::remove(dropped); });
}

// Where the whole file lies now; empty when it can't be moved there.
QString PutIntoPlace(const DownloadTask& task, const QString& companyCode) {
    if (task.forcedSavePath.isEmpty()) {
        return MoveToFreeName(task.partPath, GetDownloadFolder(companyCode), task.fileName);
    }
    return MoveOver(task.partPath, task.forcedSavePath) ? task.forcedSavePath : QString();
}

}  // namespace

void CFileHandler::downloadFileResumable(const JsRequestContext& context, const Json::Value& request) {
    StartDownload(MakeDownload(context, request));
}

CFileHandler::Download CFileHandler::MakeDownload(const JsRequestContext& context,
                                                  const Json::Value& request) const {
    const auto task = std::make_shared<DownloadTask>();
    task->fileCode = JsonGetCString(request, "fileCode");
    task->fileName = JsonGetCString(request, "fileName");
    task->url = JsonGetCString(request, "url");
    // Some servers leave out the slash before their own paths.
    const bool isPath = !task->url.isEmpty() && QUrl(task->url).isRelative();
    if (isPath && !task->url.startsWith('/')) task->url.prepend('/');
    task->place = GetFilePlace(request);
    task->context = context;
    // However a download was asked for: without an id its answer has this name.
    if (!context.HasCallbackId()) task->context.action = "downloadFile";
    return task;
}

void CFileHandler::StartDownload(const Download& task) {
    const auto refuse = [&](int code, const char* message) {
        if (task->isOriginalImage) return FailOriginalImage(*task);
        RefuseDownload(task->context, task->isSaveAs, code, message);
    };
    if (task->fileCode.isEmpty() || task->url.isEmpty()) return refuse(-1, "fileCode/url 누락");
    if (httpClient_.GetOrigin().empty()) return refuse(-1, "HTTP 클라이언트 없음");
    if (!transfers_.MakeRequest("GET", task->url)) return refuse(-1, "주소 해석 실패");
    if (downloads_.contains(task->fileCode)) {
        DebugLog("[FileDl] busy: code=" + task->fileCode.left(8) + " — 같은 fileCode 진행 중 → -3");
        return refuse(kBusy, "busy");
    }
    if (task->fileName.isEmpty()) task->fileName = "download";
    AddDownload(task);
    if (!task->isOriginalImage) TellDownloadStarted(*task);

    struct Part {
        QString path;
        int64_t size = 0;
    };
    const auto look = [code = task->fileCode] {
        const QString path = MakePartialDownloadPath(code);
        return Part{path, QFileInfo(path).size()};
    };
    RunDetachedWithReply(GetSession(), look, [=, this](const Part& part) {
        if (!IsCurrent(*task)) return;
        if (part.path.isEmpty()) return FailDownload(task, "파일 열기 실패");
        task->partPath = part.path;
        task->bytesDone = part.size;
        DebugLog(QString("[FileDl] Start: file='%1' code=%2 resume=%3 partPath='%4'")
                     .arg(task->fileName, task->fileCode.left(8), QString::number(part.size), part.path));
        if (task->state == State::Running) RequestDownload(task);
    });
}

void CFileHandler::RequestDownload(const Download& task) {
    const auto part = std::make_shared<PartialFile>(task);
    HttpRequest request = transfers_.MakeRequest("GET", task->url).value_or(HttpRequest());
    request.headers.emplace_back("Accept", "application/octet-stream, */*");
    if (task->bytesDone > 0) {
        request.headers.emplace_back("Range", "bytes=" + std::to_string(task->bytesDone) + "-");
    }
    request.writeBody = [part](const HttpAnswer& begun, std::string_view bytes) {
        return part->Write(begun, bytes);
    };
    const auto make = [=] {
        part->Begin();
        return request;
    };
    task->request = transfers_.Send(
        make, InSession([=, this](const HttpAnswer& answer) { OnDownloadAnswer(task, part, answer); }));
}

void CFileHandler::OnDownloadAnswer(const Download& task, const std::shared_ptr<PartialFile>& part,
                                    const HttpAnswer& answer) {
    task->request = 0;
    switch (part->GetOutcome(answer)) {
        case PartialFile::Outcome::Complete:
            return SaveDownload(task, part, answer);
        case PartialFile::Outcome::OtherFile:
            DropPartialFile(task->partPath);
            task->bytesDone = 0;
            return RequestDownload(task);
        case PartialFile::Outcome::Broken:
            DebugLog("[FileDl] " + task->fileCode.left(8) + ": " + DescribeTransferFailure(answer));
            return FailDownload(task, part->DescribeProblem(answer));
    }
}

void CFileHandler::SaveDownload(const Download& task, const std::shared_ptr<PartialFile>& part,
                                const HttpAnswer& answer) {
    task->isArrived = true;
    struct Saved {
        QString path;
        QString problem;
    };
    const auto save = [=, companyCode = people_.GetCompanyCode(GetOwnUserId())] {
        Saved saved{.path = {}, .problem = part->Close(answer)};
        if (!saved.problem.isEmpty()) return saved;
        saved.path = PutIntoPlace(*task, companyCode);
        if (saved.path.isEmpty()) saved.problem = "저장 실패";
        DebugLog("[FileDl] Move: '" + task->partPath + "' → '" + saved.path + "'");
        return saved;
    };
    RunDetachedWithReply(GetSession(), save, [=, this](const Saved& saved) {
        saved.path.isEmpty() ? FailDownload(task, saved.problem) : FinishDownload(task, saved.path);
    });
}

// During a pause there is no request: the server would close a silent connection.
void CFileHandler::pauseDownload(const JsRequestContext&, const Json::Value& request) {
    const Download task = FindDownload(request);
    if (!task || task->state != State::Running) return;
    task->state = State::Paused;
    transfers_.Cancel(std::exchange(task->request, 0));
}

void CFileHandler::resumeDownload(const JsRequestContext&, const Json::Value& request) {
    const Download task = FindDownload(request);
    if (!task || task->state != State::Paused) return;
    task->state = State::Running;
    if (!task->partPath.isEmpty()) RequestDownload(task);
}

void CFileHandler::cancelDownload(const JsRequestContext&, const Json::Value& request) {
    const Download task = FindDownload(request);
    if (!task) return;
    GiveUp(*task);
    FailDownload(task, "취소됨");
}

// Nothing for one that has arrived and only waits for its place on the disk.
CFileHandler::Download CFileHandler::FindDownload(const Json::Value& request) const {
    const auto found = downloads_.find(JsonGetCString(request, "fileCode"));
    return found == downloads_.end() || found->second->isArrived ? nullptr : found->second;
}

void CFileHandler::GiveUp(DownloadTask& task) {
    task.state = State::Cancelled;
    transfers_.Cancel(task.request);
    if (!task.partPath.isEmpty()) DropPartialFile(task.partPath);
}
