#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QUrl>
#include <utility>

#include "messenger/common/Images.h"
#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/files/ChatThumbnail.h"
#include "messenger/files/FileHandler.h"
#include "messenger/files/UploadAnswers.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/MultipartForm.h"
#include "messenger/page/FileFolders.h"
#include "messenger/store/DbReply.h"
#include "platform/Clock.h"

namespace {

QString MakeUploadCode() {
    return QString("up_%1_%2").arg(TickMs()).arg(QRandomGenerator::global()->generate());
}

// Pictures inside a note are found by the name that the note has for them: they keep it, or go.
QString MoveToReceivedFiles(const UploadTask& task, const QString& companyCode) {
    const QString folder = GetDownloadFolder(companyCode);
    if (task.purpose != "message-inline") return MoveToFreeName(task.filePath, folder, task.fileName);
    const QString target = folder + "/" + CleanFileName(task.fileName);
    return QFile::rename(task.filePath, target) ? target : QString();
}

}  // namespace

void CFileHandler::uploadFile(const JsRequestContext& context, const Json::Value& request) {
    const QString path = JsonGetCString(request, "nativeTempId");
    if (path.isEmpty() && !JsonGetString(request, "base64").empty())
        return StartBase64Upload(context, request);
    if (httpClient_.GetOrigin().empty()) return Refuse(context, -1, "HTTP 클라이언트 없음");
    if (path.isEmpty()) return Refuse(context, -1, "missing nativeTempId or base64");

    const Upload task = MakeUpload(context, path, request);
    task->fileCode = MakeUploadCode();
    task->purpose = JsonGetCString(request, "context");
    task->folderCode = JsonGetString(request, "parentFolderCode");
    task->repliesAtEnd = JsonGetBool(request, "_deleteAfterUpload");
    task->isTemporary = chunkStore_.Consume(path) || unsentFiles_.erase(path) > 0 || task->repliesAtEnd;
    LookAtFile(task, [=, this] { BeginUpload(task); });
}

CFileHandler::Upload CFileHandler::MakeUpload(const JsRequestContext& context, const QString& path,
                                              const Json::Value& request) const {
    const auto task = std::make_shared<UploadTask>();
    task->context = context;
    task->filePath = path;
    task->fileName = JsonGetCString(request, "fileName");
    if (task->fileName.isEmpty()) task->fileName = QFileInfo(path).fileName();
    return task;
}

// Goes on when the file is there.
void CFileHandler::LookAtFile(const Upload& task, std::function<void()> onFound) {
    const auto look = [task] {
        const QFileInfo file(task->filePath);
        if (file.isFile() && file.isReadable()) task->totalBytes = file.size();
        task->changedAt = file.lastModified().toMSecsSinceEpoch();
        // Pages may name any file, and the user's own must stay.
        task->isTemporary = task->isTemporary && IsInAppTempFolder(task->filePath);
    };
    RunDetachedWithReply(GetSession(), look, [=, this] {
        if (task->totalBytes >= 0) return onFound();
        if (IsCurrent(*task)) uploads_.erase(task->fileCode);
        Refuse(task->context, -1, "파일 없음");
    });
}

void CFileHandler::BeginUpload(const Upload& task) {
    AddUpload(task);
    if (!task->repliesAtEnd) {
        Json::Value answer = SuccessAnswer();
        answer["sessionId"] = task->fileCode.toStdString();
        Answer(task->context, answer);
    }
    Json::Value event;
    event["event"] = "fileUploadStarted";
    event["sessionId"] = task->fileCode.toStdString();
    event["fileName"] = task->fileName.toStdString();
    bridge_->BroadcastEvent(JsonToCString(event));

    const uint16_t route = task->purpose == "filebox" ? KelCommand::UploadFile : KelCommand::UploadMedia;
    const FormFile file{.name = task->fileName, .path = task->filePath, .size = task->totalBytes};
    const auto make = [=, this] {
        return MakeFormRequest(route, {{"parentFolderCode", task->folderCode}}, file,
                               [task](int64_t sent) { task->bytesDone = sent; });
    };
    task->request = transfers_.Send(make, [=, this](const HttpAnswer& answer) { OnUploaded(task, answer); });
}

// With the user's id in it, and those of the texts that say something.
HttpRequest CFileHandler::MakeFormRequest(uint16_t route, const FormTexts& texts, const FormFile& file,
                                          std::function<void(int64_t)> onRead) const {
    FormTexts filled = {{"userId", GetOwnUserId().toStdString()}};
    filled.insert(filled.end(), texts.begin(), texts.end());
    std::erase_if(filled, [](const auto& text) { return text.second.empty(); });
    HttpRequest request = transfers_.MakeRequest("POST", GetDefaultRestPath(route)).value_or(HttpRequest());
    SetMultipartForm(request, filled, file, std::move(onRead));
    return request;
}

void CFileHandler::OnUploaded(const Upload& task, const HttpAnswer& answer) {
    if (const auto failure = GetUploadFailure(answer)) {
        if (task->isTemporary && answer.status == 0) {
            unsentFiles_.insert(task->filePath);
        } else if (task->isTemporary) {
            StartDetachedJobThread([path = task->filePath] { QFile::remove(path); });
        }
        return FailUpload(task, failure->message, failure->code);
    }
    const auto finish = [=, this, reply = answer.body](const ChatThumbnail& thumbnail) {
        task->thumbnail = thumbnail;
        KeepLocalCopy(task, reply);
    };
    const bool isOfChat = task->purpose == "chat" || task->purpose == "message-inline";
    if (!isOfChat) return finish({});
    SendChatThumbnail(transfers_, GetSession(), task->filePath, task->fileName,
                      {{"userId", GetOwnUserId().toStdString()}}, finish);
}

// What was only made to be sent joins the files that the user has received.
void CFileHandler::KeepLocalCopy(const Upload& task, const std::string& reply) {
    if (!IsCurrent(*task)) return;
    if (!task->isTemporary) return FinishUpload(task, reply);
    const auto keep = [task, companyCode = people_.GetCompanyCode(GetOwnUserId())] {
        task->localPath = MoveToReceivedFiles(*task, companyCode);
        if (task->localPath.isEmpty()) QFile::remove(task->filePath);
        task->filePath.clear();
    };
    RunDetachedWithReply(GetSession(), keep, [=, this] { FinishUpload(task, reply); });
}

void CFileHandler::uploadProfilePhoto(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value& file = JsonGetMember(request, "file");
    QString path = JsonGetCString(file, "_nativeTempId");
    if (path.isEmpty()) path = JsonGetCString(file, "filePath");
    if (httpClient_.GetOrigin().empty()) return Refuse(context, -1, "HTTP 클라이언트 없음");
    if (path.isEmpty()) return Refuse(context, -1, "파일 경로 누락");

    const Upload photo = MakeUpload(context, path, file);
    struct Read {
        SmallForm form;
        QString problem;
    };
    const auto read = [=, userId = GetOwnUserId().toStdString()] {
        QFile source(path);
        if (!source.open(QIODevice::ReadOnly)) return Read{{}, "파일 열기 실패"};
        if (!IsFileAtMost30MiB(path)) return Read{{}, "사진이 30MB를 넘음"};
        return Read{MakeMultipartForm({{"userId", userId}}, photo->fileName, source.readAll().toStdString()),
                    {}};
    };
    RunDetachedWithReply(GetSession(), read, [=, this](Read file) {
        if (!file.problem.isEmpty()) return Refuse(context, -1, file.problem);
        CHttpRequest upload = CHttpRequest::MakePost(GetDefaultRestPath(KelCommand::UploadPhoto), {});
        upload.rawBody = std::move(file.form.body);
        upload.headers["Content-Type"] = QString::fromStdString(file.form.type);
        ChangePhoto(context, std::move(upload));
    });
}

void CFileHandler::deleteProfilePhoto(const JsRequestContext& context, const Json::Value&) {
    if (httpClient_.GetOrigin().empty()) return Refuse(context, -1, "연결 안 됨");
    const QString userId = QString::fromLatin1(QUrl::toPercentEncoding(GetOwnUserId()));
    const QString path = GetDefaultRestPath(KelCommand::DeletePhoto) + "?userId=" + userId;
    ChangePhoto(context, CHttpRequest::MakePost(path, {}));
}

// Then the session's server tells everybody that there is another one. The photo has changed even if that
// fails.
void CFileHandler::ChangePhoto(const JsRequestContext& context, CHttpRequest request) {
    request.replayOn401 = true;
    httpClient_.Send(std::move(request), InSession([=, this](const CHttpResponse& response) {
                         if (const auto failure = GetRequestFailure(response)) {
                             const int code = failure->code ? failure->code : response.GetFailureCode();
                             return Refuse(context, code, failure->text);
                         }
                         Json::Value news;
                         news["photoVersion"] = 0;
                         const auto answer = [=, this, reply = response.body] { Answer(context, reply); };
                         router_->SendRaw(KelCommand::SetPhoto, news,
                                          InSession([=](const Json::Value&) { answer(); }),
                                          InSession([=](int, const QString&) { answer(); }));
                     }));
}
