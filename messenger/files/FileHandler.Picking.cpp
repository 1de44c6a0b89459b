#include <QFileInfo>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/files/FileHandler.h"
#include "messenger/page/FileFolders.h"
#include "messenger/store/DbReply.h"
#include "platform/DroppedFiles.h"

namespace {

Json::Value DescribePickedFiles(const QStringList& paths) {
    Json::Value files(Json::arrayValue);
    for (const QString& path : paths) {
        const QFileInfo info(path);
        if (!info.exists()) continue;
        Json::Value file;
        file["fileName"] = info.fileName().toStdString();
        file["fileSize"] = static_cast<int64_t>(info.size());
        file["filePath"] = file["_nativeTempId"] = path.toStdString();
        files.append(file);
    }
    return files;
}

// The page's own words about its files stay, and each gets its path: none where it isn't a file on this disk.
Json::Value DescribeDroppedFiles(const Json::Value& told, const QStringList& paths) {
    const bool isTold = told.isArray() && !told.empty();
    const int count = isTold ? static_cast<int>(told.size()) : static_cast<int>(paths.size());
    Json::Value files(Json::arrayValue);
    for (int i = 0; i < count; ++i) {
        Json::Value file;
        if (isTold) {
            file["fileName"] = JsonGetString(told[i], "fileName");
            file["fileSize"] = JsonGetInt64(told[i], "fileSize");
        }
        const QString path = paths.value(i);
        file["nativeTempId"] = QFileInfo(path).isFile() ? path.toStdString() : "";
        files.append(file);
    }
    return files;
}

}  // namespace

void CFileHandler::pickFile(const JsRequestContext& context, const Json::Value& request) {
    const auto choice =
        JsonGetBool(request, "multiple") ? FileDialogs::Choice::Several : FileDialogs::Choice::One;
    dialogs_.AskForFiles(choice, [=, this](const QStringList& paths) {
        AnswerWhenDescribed(context, [paths] { return DescribePickedFiles(paths); });
    });
}

void CFileHandler::resolveDroppedFiles(const JsRequestContext& context, const Json::Value& request) {
    const QStringList paths = std::exchange(DroppedPathList(), {});
    AnswerWhenDescribed(context, [paths, told = JsonGetMember(request, "files")] {
        return DescribeDroppedFiles(told, paths);
    });
}

void CFileHandler::AnswerWhenDescribed(const JsRequestContext& context,
                                       const std::function<Json::Value()>& describe) {
    RunDetachedWithReply(GetSession(), describe, [=, this](const Json::Value& files) {
        Json::Value answer = SuccessAnswer();
        answer["files"] = files;
        Answer(context, answer);
    });
}

// What is in the request itself becomes a temporary file first.
void CFileHandler::StartBase64Upload(const JsRequestContext& context, const Json::Value& request) {
    struct Decoded {
        QString path;
        QString error;
    };
    const auto decode = [base64 = JsonGetString(request, "base64")] {
        Decoded decoded{.path = MakeTempFilePath("morvane_upload", ".tmp"), .error = {}};
        if (decoded.path.isEmpty()) {
            decoded.error = "임시 디렉토리 조회 실패";
        } else {
            DecodeBase64ToFile(base64, decoded.path, decoded.error);
        }
        return decoded;
    };
    Json::Value upload;
    upload["fileName"] = JsonGetString(request, "fileName", "file");
    upload["context"] = JsonGetString(request, "context");
    upload["parentFolderCode"] = JsonGetString(request, "parentFolderCode");
    upload["_deleteAfterUpload"] = true;
    RunDetachedWithReply(GetSession(), decode, [=, this](const Decoded& decoded) mutable {
        if (!decoded.error.isEmpty()) return Refuse(context, -1, decoded.error);
        upload["nativeTempId"] = decoded.path.toStdString();
        uploadFile(context, upload);
    });
}
