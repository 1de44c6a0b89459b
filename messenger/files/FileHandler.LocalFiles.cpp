#include <QFile>
#include <QUrl>
#include <QUuid>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/files/FileHandler.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/FileFolders.h"
#include "messenger/store/DbReply.h"
#include "platform/DesktopFiles.h"

namespace {

constexpr int kNotThere = -2;
constexpr char kCaptureName[] = "chat-capture.png";

// Of a download that the page gave none: new each time, since it also names the partial file.
QString MakeFileCode(const Json::Value& request, const char* prefix) {
    const QString fileId = JsonGetCString(request, "fileId");
    return fileId.isEmpty() ? prefix + QUuid::createUuid().toString(QUuid::Id128) : fileId;
}

Json::Value MakeOpenAnswer(int errorCode, bool success) {
    Json::Value answer = ErrorAnswer(errorCode);
    answer["success"] = success;
    return answer;
}

// A file of another size isn't the one that the page means.
bool CanBeShown(const SavedCopy& copy) {
    if (copy.isFolder || (copy.size >= 0 && !copy.HasOtherSize())) return true;
    DebugLog("[FileDl] OPEN: 파일 없음(-2) path='" + copy.path + "'");
    return false;
}

}  // namespace

void CFileHandler::downloadFile(const JsRequestContext& context, const Json::Value& request) {
    if (JsonGetCString(request, "url").startsWith("data:", Qt::CaseInsensitive)) {
        return DownloadDataUrl(context, request);
    }
    const Download task = MakeDownload(context, request);
    if (task->url.isEmpty()) task->url = GetUrlOfFile(request);
    if (task->fileCode.isEmpty()) task->fileCode = MakeFileCode(request, "dl_");
    FindSavedCopy(GetSession(), task->place, [=, this](const SavedCopy& copy) {
        copy.IsGood() ? AnswerSavedCopy(*task, copy) : StartDownload(task);
    });
}

// Empty when the page hasn't named a file.
QString CFileHandler::GetUrlOfFile(const Json::Value& request) const {
    const QString fileId = JsonGetCString(request, "fileId");
    if (fileId.isEmpty()) return {};
    return GetDefaultRestPath(KelCommand::DownloadFile) + "/" + QUrl::toPercentEncoding(fileId) +
           "?userId=" + QUrl::toPercentEncoding(GetOwnUserId());
}

void CFileHandler::DownloadDataUrl(const JsRequestContext& context, const Json::Value& request) {
    const QString fileName = JsonGetCString(request, "fileName", kCaptureName);
    const QString companyCode = people_.GetCompanyCode(GetOwnUserId());
    const auto putIntoPlace = [=](const QString& path) {
        return MoveToFreeName(path, GetDownloadFolder(companyCode), fileName);
    };
    SaveDataUrl(context, JsonGetString(request, "url"), putIntoPlace, [=, this](const QString& path) {
        Json::Value answer = SuccessAnswer();
        answer["path"] = answer["localPath"] = path.toStdString();
        answer["fileName"] = fileName.toStdString();
        Answer(context, answer);
    });
}

void CFileHandler::SaveDataUrl(const JsRequestContext& context, const std::string& dataUrl,
                               const std::function<QString(const QString& path)>& putIntoPlace,
                               const std::function<void(const QString& path)>& onSaved) {
    struct Saved {
        QString path;
        QString problem;
    };
    const auto save = [=] {
        Saved saved;
        const QString decoded = MakeTempFilePath("data", ".tmp");
        if (!DecodeBase64ToFile(dataUrl, decoded, saved.problem)) return saved;
        saved.path = putIntoPlace(decoded);
        if (!saved.path.isEmpty()) return saved;
        saved.problem = "파일 생성 실패";
        QFile::remove(decoded);
        return saved;
    };
    RunDetachedWithReply(GetSession(), save, [=, this](const Saved& saved) {
        saved.path.isEmpty() ? Refuse(context, -1, saved.problem) : onSaved(saved.path);
    });
}

void CFileHandler::saveAs(const JsRequestContext& context, const Json::Value& request) {
    const Download task = MakeDownload(context, request);
    if (task->url.isEmpty()) task->url = GetUrlOfFile(request);
    if (task->url.isEmpty()) return Refuse(context, -1, "url/fileId 누락");
    if (task->fileCode.isEmpty()) task->fileCode = MakeFileCode(request, "sa_");
    task->isSaveAs = true;
    dialogs_.AskWhereToSave({.name = task->fileName, .filter = "모든 파일 (*)"},
                            [=, this](const QString& path) {
                                if (!path.isEmpty()) {
                                    task->forcedSavePath = path;
                                    return StartDownload(task);
                                }
                                Json::Value answer = SuccessAnswer();
                                answer["path"] = "";
                                answer["canceled"] = true;
                                Answer(context, answer);
                            });
}

void CFileHandler::saveImageFile(const JsRequestContext& context, const Json::Value& request) {
    const std::string dataUrl = JsonGetString(request, "dataUrl");
    if (dataUrl.empty()) return Refuse(context, -1, "dataUrl 누락");
    const FileDialogs::SaveQuestion question = {.name = JsonGetCString(request, "fileName", kCaptureName),
                                                .filter = "PNG Image (*.png);;All Files (*)",
                                                .suffix = "png"};
    dialogs_.AskWhereToSave(question, [=, this](const QString& target) {
        Json::Value answer = SuccessAnswer();
        if (target.isEmpty()) {
            answer["canceled"] = true;
            return Answer(context, answer);
        }
        answer["path"] = target.toStdString();
        const auto putIntoPlace = [=](const QString& path) {
            return MoveOver(path, target) ? target : QString();
        };
        SaveDataUrl(context, dataUrl, putIntoPlace, [=, this](const QString&) { Answer(context, answer); });
    });
}

void CFileHandler::openFile(const JsRequestContext& context, const Json::Value& request) {
    const QString path = JsonGetCString(request, "path");
    if (path.isEmpty()) return Refuse(context, -1, "path 누락");
    const auto open = [=, this](const SavedCopy& copy) {
        if (!CanBeShown(copy)) return Answer(context, MakeOpenAnswer(kNotThere, false));
        RunDetachedWithReply(
            GetSession(), [=] { return OpenWithDesktop(path); },
            [=, this](bool isOpen) { Answer(context, MakeOpenAnswer(0, isOpen)); });
    };
    FindSavedCopy(GetSession(), GetFilePlace(request), open, path);
}

void CFileHandler::openFileLocation(const JsRequestContext& context, const Json::Value& request) {
    const QString path = JsonGetCString(request, "path");
    if (path.isEmpty()) {
        Json::Value answer = SuccessAnswer();
        answer["noop"] = true;
        return Answer(context, answer);
    }
    const auto show = [=, this](const SavedCopy& copy) {
        if (!CanBeShown(copy)) return Answer(context, MakeOpenAnswer(kNotThere, false));
        RunDetachedWithReply(
            GetSession(),
            [=, isFolder = copy.isFolder] { return isFolder ? OpenWithDesktop(path) : ShowInFolder(path); },
            [=, this](bool isShown) { Answer(context, MakeOpenAnswer(isShown ? 0 : -1, isShown)); });
    };
    FindSavedCopy(GetSession(), GetFilePlace(request), show, path);
}

// As it was recorded, whatever has become of the file: a page asks for each one that it shows.
void CFileHandler::checkFileExists(const JsRequestContext& context, const Json::Value& request) {
    FindRecordedCopy(GetSession(), GetFilePlace(request), [=, this](const SavedCopy& copy) {
        Json::Value answer = SuccessAnswer();
        answer["exists"] = !copy.path.isEmpty();
        answer["path"] = copy.path.toStdString();
        Answer(context, answer);
    });
}

// All received files lie in one folder, whatever they belong to.
void CFileHandler::relocateFiles(const JsRequestContext& context, const Json::Value&) {
    Answer(context);
}
