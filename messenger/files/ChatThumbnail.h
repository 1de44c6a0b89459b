// The small picture that goes with a photo into a chat. It is made here and sent to the organisation's
// server; this machine keeps it, too, to show the chat with it.
#pragma once

#include <json/value.h>

#include <QSize>
#include <QString>
#include <functional>

#include "messenger/net/MultipartForm.h"
#include "messenger/net/TransferClient.h"
#include "platform/UiThread.h"

struct ChatThumbnail {
    QString url;  // empty when there is none
    QSize originalSize;

    void AddTo(Json::Value& answer) const;  // as "thumbnail", "imgW" and "imgH"
};

// Whatever fails only leaves the thumbnail out; files that are no pictures have none. When the session has
// ended, nobody is called. UI thread.
void SendChatThumbnail(CTransferClient& transfers, const UiAnchor::Target& session, const QString& path,
                       const QString& fileName, const FormTexts& texts,
                       std::function<void(const ChatThumbnail& thumbnail)> onDone);
