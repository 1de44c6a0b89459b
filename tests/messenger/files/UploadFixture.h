// Files on their way to the servers, which answer one request after the other.
#pragma once

#include <QFile>
#include <string>
#include <utility>

#include "messenger/files/UploadChunkHandler.h"
#include "tests/messenger/files/FileFixture.h"

class UploadFixture : public FileFixture {
protected:
    UploadFixture() { Join(chunks); }

    // The one request that waits: method and target, and the body that it sends.
    std::string GetRequest() const {
        if (sent.size() != 1) return std::to_string(sent.size()) + " requests";
        return sent[0].request.method + " " + sent[0].request.target;
    }
    std::string ReadBody() const {
        const HttpRequest& request = sent.at(0).request;
        if (!request.readBody) return request.body;
        std::string body(request.readBodySize, '\0');
        size_t size = 0;
        while (const size_t read = request.readBody(body.data() + size, body.size() - size)) size += read;
        return body.substr(0, size);
    }
    void AnswerFile(const std::string& body, int status = 200, const HttpHeaders& headers = {}) {
        const Sent answered = std::exchange(sent, {}).at(0);
        answered.answer({status, headers, body, {}});
        SettleDbJobs();
    }

    static QString MakeFile(const QString& path, const QByteArray& content) {
        QFile file(path);
        file.open(QFile::WriteOnly);
        file.write(content);
        return path;
    }
    static std::string Read(const QString& path) {
        QFile file(path);
        return file.exists() && file.open(QFile::ReadOnly) ? file.readAll().toStdString() : "no file";
    }

    CUploadChunkHandler chunks{chunkStore};
};
