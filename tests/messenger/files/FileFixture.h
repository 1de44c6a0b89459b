// The file handler with the file servers in the test's hands: each request for a file waits in a row until
// the test answers it, as a whole or piece by piece.
#pragma once

#include <gmock/gmock.h>

#include <string>
#include <utility>
#include <vector>

#include "messenger/files/FileHandler.h"
#include "tests/messenger/page/HandlerFixture.h"

class FileFixture : public HandlerFixture {
protected:
    FileFixture() {
        Join(files);
        OpenStores("me");
        servers.SignIn("me");
    }

    // A page's request, whose callback id is 1. All that it sets off has happened, but for the servers'
    // answers.
    using Command = void (CFileHandler::*)(const JsRequestContext&, const Json::Value&);
    void Ask(Command command, const std::string& request, WindowId window = kMainWindow) {
        (files.*command)({.sourceWindow = window, .callbackId = "1"}, ParseJsonUtf8(request));
        SettleDbJobs();
    }

    struct Sent {
        HttpRequest request;
        std::function<void(HttpAnswer)> answer;

        std::string GetHeader(const char* name) const {
            HttpAnswer headers;
            headers.headers = request.headers;
            return std::string(headers.GetHeader(name));
        }
        // A piece of the answer's body. False when the program doesn't want more.
        bool Give(const HttpAnswer& begun, std::string_view bytes) { return request.writeBody(begun, bytes); }
        void End(const HttpAnswer& whole) {
            answer(whole);
            QCoreApplication::processEvents();
            SettleDbJobs();
        }
    };

    std::vector<Sent> sent;  // and never cancelled: late pieces may come
    CTransferClient transfers{servers.httpClient,
                              {.send =
                                   [this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
                                       sent.push_back({std::move(request), std::move(onAnswer)});
                                       return HttpPool::Id(sent.size());
                                   },
                               .cancel = [](HttpPool::Id) {}}};
    CUserDirectory people;
    CUploadChunkStore chunkStore;
    CFileHandler files{transfers, servers.httpClient, people, chunkStore};
};
