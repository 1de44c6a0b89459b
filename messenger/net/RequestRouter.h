// The road of every request that a feature sends: by REST where its command has a path, else as a Kel frame.
// It knows the paths (built-in ones, which the server's configuration may replace) and who is signed in.
//
// The server session owns it. UI thread. A refused request has called its error callback before the call
// returns 0.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <functional>
#include <map>

#include "messenger/net/HttpClient.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/ResponseHandlers.h"

enum class RequestRoad { Kel, Rest };

class CRequestRouter {
public:
    // Both must outlive it.
    CRequestRouter(KelClient& session, CHttpClient& httpClient);

    // Which road commands take: all of them, and one by itself. A command without a path travels by Kel in
    // any case. At first all do.
    void SetDefaultMode(RequestRoad road) { defaultMode_ = road; }
    void SetCommandMode(uint16_t command, RequestRoad road) { commandModes_[command] = road; }

    // Who is signed in; both empty before the first login. The login id is what the user typed.
    void SetUserId(const QString& userId) { userId_ = userId; }
    void SetLoginId(const QString& loginId) { loginId_ = loginId; }
    const QString& GetUserId() const { return userId_; }
    const QString& GetLoginId() const { return loginId_; }

    // Whether REST requests say that this connection can show disappearing messages.
    void SetBurnCaps(bool canBurn) { burnCaps_ = canBurn; }
    void AddCapsHeader(CHttpRequest& request) const;

    // Sends a request. The result is its id on the road it took, 0 when it was not sent. Errors: the server's
    // code, the HTTP status, -999 when no usable answer came or the session isn't connected (only signing in
    // works then), and those of KelClient.
    //
    // SendRaw hands over every answer that is a JSON object, an error code in it included. Send reads the
    // answer into a record, and `onOk` hears only of what the server has done: an error code is an error.
    uint32_t SendRaw(uint16_t command, const Json::Value& body, JsonCallback onOk, ErrorCallback onError);
    template <typename Response>
    uint32_t Send(uint16_t command, const Json::Value& body, ResponseCallback<Response> onOk,
                  ErrorCallback onError) {
        auto onAccepted = WithoutRefusals(std::move(onOk), onError);
        if (!GoesByRest(command)) {
            return session_.SendRequest<Response>(command, body, std::move(onAccepted), std::move(onError));
        }
        if (CheckMainSocket(command, onError)) return 0;
        return SendByRest(
            command, MakeRestRequest(command, body),
            MakeHttpResponseHandler<Response>(std::move(onAccepted), NeverWithCodeZero(std::move(onError))));
    }

    // By REST whichever road the command takes, also while the session isn't connected. Only an answer 401,
    // after which the server has done nothing, has it sent once more with a new token.
    uint32_t Post(uint16_t command, const Json::Value& body, HttpCallback onAnswer) const;

    // Called after a request that changes rooms, chats or notes has ended without the server's own answer.
    // The server may have done it all the same, and tells everybody but the one who asked.
    void SetOnAnswerLost(std::function<void()> onAnswerLost) { onAnswerLost_ = std::move(onAnswerLost); }

    // For those who build a REST request of their own. CheckMainSocket is true when the request must not be
    // sent because the session isn't connected; the error callback has then been called.
    bool CheckMainSocket(uint16_t command, const ErrorCallback& onError) const;
    bool HasEndpoint(uint16_t command) const { return endpoints_.contains(command); }
    QString GetEndpointPath(uint16_t command) const;
    // The command behind a path, with or without "/api" in front; 0 when there is none.
    uint16_t FindCommandByPath(const QString& path) const;

    // Takes the REST address and the commands' paths out of the server's configuration (key → text). Paths
    // stay in force until ResetEndpoints().
    void ApplyServerConfig(const Json::Value& config);
    void ResetEndpoints();

private:
    bool GoesByRest(uint16_t command) const;
    CHttpRequest MakeRestRequest(uint16_t command, const Json::Value& body) const;
    uint32_t SendByRest(uint16_t command, CHttpRequest request, HttpCallback onAnswer) const;
    // A request that got no answer has the code 0, which our callers would take for a success.
    static ErrorCallback NeverWithCodeZero(ErrorCallback onError);
    void RebuildPathIndex();

    KelClient& session_;
    CHttpClient& httpClient_;
    std::function<void()> onAnswerLost_;

    RequestRoad defaultMode_ = RequestRoad::Kel;
    std::map<uint16_t, RequestRoad> commandModes_;
    std::map<uint16_t, QString> endpoints_;  // command → path
    std::map<QString, uint16_t> pathIndex_;  // normalised path → command

    QString userId_;
    QString loginId_;
    bool burnCaps_ = false;
};
