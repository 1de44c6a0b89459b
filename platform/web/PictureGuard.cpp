#include "platform/web/PictureGuard.h"

void PictureGuard::interceptRequest(QWebEngineUrlRequestInfo& request) {
    const bool isForPicture = request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeImage;
    if (!isForPicture && IsPictureAddress(request.requestUrl())) request.block(true);
}
