// The files of the user "me", who is signed in: the servers that take and give them are in the test's hands.
#pragma once

#include <gmock/gmock.h>

#include <QFile>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "messenger/files/FileHandler.h"
#include "messenger/files/UploadChunkHandler.h"
#include "tests/messenger/page/HandlerFixture.h"

class UploadFixture : public HandlerFixture {
protected:
    UploadFixture() {
        Join(files);
        Join(chunks);
        servers.SignIn("me");
    }

    // A page's request, whose callback id is 1, and all that it sets off but for the servers' answers.
    template <typename Handler>
    void Ask(Handler& handler, void (Handler::*command)(const JsRequestContext&, const Json::Value&),
             const std::string& request, WindowId window = kMainWindow) {
        (handler.*command)({.sourceWindow = window, .callbackId = "1"}, ParseJsonUtf8(request));
        SettleDbJobs();
    }

    // The one request that waits: method and target, and the body that it sends.
    std::string GetRequest() {
        if (waiting.size() != 1) return std::to_string(waiting.size()) + " requests";
        const HttpRequest& request = waiting.begin()->second.first;
        return request.method + " " + request.target;
    }
    std::string ReadBody() {
        const HttpRequest& request = waiting.begin()->second.first;
        if (!request.readBody) return request.body;
        std::string body(request.readBodySize, '\0');
        size_t size = 0;
        while (const size_t read = request.readBody(body.data() + size, body.size() - size)) size += read;
        return body.substr(0, size);
    }
    void AnswerFile(const std::string& body, int status = 200, const HttpHeaders& headers = {}) {
        const auto answered = waiting.extract(waiting.begin());
        answered.mapped().second({status, headers, body, {}});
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
        return file.open(QFile::ReadOnly) ? file.readAll().toStdString() : "no file";
    }

    HttpPool::Id lastRequest = 0;
    std::map<HttpPool::Id, std::pair<HttpRequest, std::function<void(HttpAnswer)>>> waiting;
    CTransferClient transfers{servers.httpClient,
                              {[this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
                                   waiting[++lastRequest] = {std::move(request), std::move(onAnswer)};
                                   return lastRequest;
                               },
                               [this](HttpPool::Id id) { waiting.erase(id); }}};
    CUserDirectory people;
    CUploadChunkStore chunkStore;
    CUploadChunkHandler chunks{chunkStore};
    CFileHandler files{transfers, servers.httpClient, people, chunkStore};
};
