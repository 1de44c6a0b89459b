// Sends what files need: requests whose bodies are streamed, over connections of their own, so that no
// transfer holds up the session's other requests. To the organisation's REST servers they carry the access
// token; when that has run out it is refreshed, and the request made and sent once more.
//
// The server session owns it. UI thread; answers arrive there. The bodies are read and written on the
// connections' own thread, which may work on files, but not long.
#pragma once

#include <QString>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>

#include "messenger/net/HttpClient.h"
#include "platform/UiThread.h"
#include "platform/net/HttpPool.h"

class CTransferClient {
public:
    // How requests reach the network: an HttpPool, or the servers that a test plays.
    struct Network {
        std::function<HttpPool::Id(HttpRequest request, std::function<void(HttpAnswer)> onAnswer)> send;
        std::function<void(HttpPool::Id id)> cancel;
    };

    // The client outlives it, and has the token.
    CTransferClient(CHttpClient& httpClient, Network network)
        : httpClient_(httpClient), network_(std::move(network)) {}

    // A request for this address: a path on the REST server, or a whole address of any server. Nothing when
    // it is neither, or when the client has no server yet.
    std::optional<HttpRequest> MakeRequest(const std::string& method, const QString& address) const;

    // `make` is called now, and once more when the token was refreshed: each time the bodies begin anew. An
    // address that a stranger may have chosen never gets the token: it could ask our server for something in
    // the user's name.
    using Id = uint64_t;  // never 0
    enum class Token { ForOwnServers, Never };
    Id Send(std::function<HttpRequest()> make, std::function<void(const HttpAnswer& answer)> onAnswer,
            Token token = Token::ForOwnServers);

    // Calls nobody, except for a piece of a body that is on its way just now. An id that is done is ignored.
    void Cancel(Id id);

private:
    struct Transfer {
        std::function<HttpRequest()> make;
        std::function<void(const HttpAnswer&)> onAnswer;
        Token token = Token::ForOwnServers;
        HttpPool::Id request = 0;
        QString accessToken = {};  // that it was sent with; empty for other servers
        bool isRepeated = false;
        bool asksFirst = false;  // whether the server takes the body
    };

    void Begin(Id id);
    void OnAnswer(Id id, const HttpAnswer& answer);
    void Finish(Id id, const HttpAnswer& answer);
    bool IsOwnServer(const std::string& origin) const;

    CHttpClient& httpClient_;
    const Network network_;
    Id lastId_ = 0;
    std::map<Id, Transfer> transfers_;
    UiAnchor anchor_;
};

// What the server said, also when the request broke off after that; 0 when it said nothing.
int GetHttpStatus(const HttpAnswer& answer);

// Of a failed answer, for the log and the page: "HTTP 500", or what became of the connection.
QString DescribeTransferFailure(const HttpAnswer& answer);
