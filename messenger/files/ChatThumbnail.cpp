#include "messenger/files/ChatThumbnail.h"

#include <QFile>
#include <QFileInfo>
#include <memory>
#include <utility>

#include "messenger/common/Images.h"
#include "messenger/common/Json.h"
#include "messenger/files/UploadAnswers.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/FileFolders.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/DbReply.h"
#include "platform/WhileAlive.h"

namespace {

constexpr int kLongestSide = 720;
constexpr int kQuality = 80;

// On its way to the server; gone after it.
struct ThumbnailFile {
    QString path;
    int64_t size = 0;
    QSize originalSize;

    ~ThumbnailFile() { QFile::remove(path); }

    void Make(const QString& picturePath) {
        path = MakeTempFilePath("chatthumb", ".jpg");
        const bool isMade = IsFileAtMost30MiB(picturePath) &&
                            MakeJpegThumbnail(picturePath, path, kLongestSide, kQuality, &originalSize);
        if (isMade) size = QFileInfo(path).size();
    }
};

}  // namespace

void ChatThumbnail::AddTo(Json::Value& answer) const {
    if (url.isEmpty()) return;
    answer["thumbnail"] = url.toStdString();
    if (originalSize.isEmpty()) return;
    answer["imgW"] = originalSize.width();
    answer["imgH"] = originalSize.height();
}

void SendChatThumbnail(CTransferClient& transfers, const UiAnchor::Target& session, const QString& path,
                       const QString& fileName, const FormTexts& texts,
                       std::function<void(const ChatThumbnail&)> onDone) {
    if (!IsImageFileName(fileName)) return onDone({});
    const auto file = std::make_shared<ThumbnailFile>();
    const auto makeRequest = [=, &transfers] {
        HttpRequest request = transfers.MakeRequest("POST", GetDefaultRestPath(KelCommand::UploadThumbnail))
                                  .value_or(HttpRequest());
        const QString name = "thumb_" + QFileInfo(fileName).completeBaseName() + ".jpg";
        SetMultipartForm(request, texts, {.name = name, .path = file->path, .size = file->size});
        return request;
    };
    const auto onAnswer = [=](const HttpAnswer& answer) {
        const QString url = JsonGetCString(ParseJsonUtf8(answer.body), "url");
        if (GetUploadFailure(answer) || url.isEmpty()) return onDone({});
        RunDetachedWithReply(
            session, [=] { CacheThumbnailForUrl(file->path, url); },
            [=] { onDone({.url = url, .originalSize = file->originalSize}); });
    };
    RunDetachedWithReply(
        session, [=] { file->Make(path); },
        [=, &transfers] {
            if (file->size == 0) return onDone({});
            transfers.Send(makeRequest, WhileAlive(session, onAnswer));
        });
}
