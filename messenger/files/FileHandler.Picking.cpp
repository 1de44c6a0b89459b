#include <QFile>

#include "messenger/common/Json.h"
#include "messenger/files/FileHandler.h"
#include "messenger/page/FileFolders.h"
#include "messenger/store/DbReply.h"

// What is in the request itself becomes a temporary file first.
void CFileHandler::StartBase64Upload(const JsRequestContext& context, const Json::Value& request) {
    struct Decoded {
        QString path;
        QString error;
    };
    const auto decoded = std::make_shared<Decoded>();
    const auto decode = [decoded, base64 = JsonGetString(request, "base64")] {
        decoded->path = MakeTempFilePath("morvane_upload", ".tmp");
        if (decoded->path.isEmpty()) {
            decoded->error = "임시 디렉토리 조회 실패";
        } else {
            DecodeBase64ToFile(base64, decoded->path, decoded->error);
        }
    };
    Json::Value upload;
    upload["fileName"] = JsonGetString(request, "fileName", "file");
    upload["context"] = JsonGetString(request, "context");
    upload["parentFolderCode"] = JsonGetString(request, "parentFolderCode");
    upload["_deleteAfterUpload"] = true;
    RunDetachedWithReply(GetSession(), decode, [=, this]() mutable {
        if (!decoded->error.isEmpty()) return Refuse(context, -1, decoded->error);
        upload["nativeTempId"] = decoded->path.toStdString();
        uploadFile(context, upload);
    });
}
