#include "messenger/files/FileHandler.h"
#include "messenger/common/Json.h"
#include "messenger/page/MediaPaths.h"

namespace {

constexpr int kUnfitPath = -1;
constexpr int kNotFetched = -2;

}  // namespace

// Whoever asks while the picture is on its way hears of it with the others.
void CFileHandler::getOriginalImage(const JsRequestContext& context, const Json::Value& request) {
    const auto image = std::make_shared<DownloadTask>();
    image->url = JsonGetCString(request, "url");
    image->fileName = JsonGetCString(request, "fileName");
    if (!IsServerMediaPath(image->url, MediaKind::File)) return Answer(context, ErrorAnswer(kUnfitPath));
    const QString key = image->url.section('/', -1);
    image->fileCode = "original_" + key;
    image->place.fileId = key.toStdString();
    image->isOriginalImage = true;

    const auto [waiting, isFirst] = originalImageRequests_.try_emplace(image->fileCode);
    if (!isFirst) return AwaitOriginalImage(context, *image);
    FindSavedCopy(GetSession(), image->place, [=, this](const SavedCopy& copy) {
        if (!copy.IsGood()) {
            AwaitOriginalImage(context, *image);
            return StartDownload(image);
        }
        Json::Value answer = SuccessAnswer();
        answer["cached"] = true;
        answer["path"] = copy.path.toStdString();
        Answer(context, answer);
        FinishOriginalImage(*image, copy.path);
    });
}

void CFileHandler::AwaitOriginalImage(const JsRequestContext& context, const DownloadTask& image) {
    const QString downloadId = context.HasCallbackId() ? context.callbackId : "getOriginalImage";
    originalImageRequests_[image.fileCode].push_back(downloadId);
    Json::Value answer = SuccessAnswer();
    answer["cached"] = false;
    answer["downloadId"] = downloadId.toStdString();
    Answer(context, answer);
}

void CFileHandler::TellOriginalImageProgress(const DownloadTask& image, int percent) const {
    Json::Value event;
    event["event"] = "originalImageProgress";
    event["percent"] = percent;
    TellOriginalImage(originalImageRequests_.at(image.fileCode), event);
}

void CFileHandler::FinishOriginalImage(const DownloadTask& image, const QString& path) {
    if (image.totalBytes > 0) TellOriginalImageProgress(image, 100);
    Json::Value event;
    event["event"] = "originalImageCompleted";
    event["path"] = path.toStdString();
    TellOriginalImage(originalImageRequests_.extract(image.fileCode).mapped(), event);
}

void CFileHandler::FailOriginalImage(const DownloadTask& image) {
    Json::Value event;
    event["event"] = "originalImageFailed";
    event["errorCode"] = kNotFetched;
    TellOriginalImage(originalImageRequests_.extract(image.fileCode).mapped(), event);
}

void CFileHandler::TellOriginalImage(const std::vector<QString>& downloadIds, Json::Value event) const {
    for (const QString& downloadId : downloadIds) {
        event["downloadId"] = downloadId.toStdString();
        bridge_->BroadcastEvent(JsonToCString(event));
    }
}
