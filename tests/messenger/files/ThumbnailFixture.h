// Thumbnails that the servers have, or not, and those that this machine keeps: gone after the test.
#pragma once

#include <QDir>
#include <string>

#include "messenger/files/ThumbnailHandler.h"
#include "messenger/page/MediaPaths.h"
#include "tests/messenger/files/FileFixture.h"

class ThumbnailFixture : public FileFixture {
protected:
    ThumbnailFixture() { Join(handler); }
    ~ThumbnailFixture() override {
        handler.Reset();
        QDir(GetThumbnailCacheFolder()).removeRecursively();
    }

    static QString AddressOf(const std::string& name) {
        return "/api/media/file/download/thumb/" + QString::fromStdString(name);
    }
    void AskFor(const std::string& name, WindowId window = kMainWindow) {
        handler.getThumbnail({.sourceWindow = window, .callbackId = "1"},
                             ParseJsonUtf8(R"({"thumbnail":")" + AddressOf(name).toStdString() + "\"}"));
        SettleDbJobs();
    }

    static HttpAnswer MakeAnswer(int status, const std::string& body,
                                 const std::string& type = "image/jpeg") {
        return {status, {{"Content-Type", type}}, body, {}};
    }

    CThumbnailHandler handler{transfers};
};
