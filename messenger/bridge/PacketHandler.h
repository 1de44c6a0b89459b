// The main page's own line to a server that it names, beside the session's. The two exchange texts in
// encrypted packets; the page brings the key. The bridge owns it. UI thread.
#pragma once

#include "messenger/net/IKelSessionListener.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/NetworkManager.h"
#include "messenger/page/ICommandHandler.h"

class CPacketHandler final : public ICommandHandler, private IKelTransportListener {
public:
    // The page hears what happens to its line from `listener`, as it does of the session's.
    CPacketHandler(NetworkThread& network, KelClient& kelClient, IKelSessionListener& listener);

    // Named like their actions. None is answered: the page hears the outcome as an event.
    void connect(const JsRequestContext& context, const Json::Value& request);
    void disconnect(const JsRequestContext& context, const Json::Value& request);  // the session's line, too
    void send(const JsRequestContext& context, const Json::Value& request);
    void setSeedKey(const JsRequestContext& context, const Json::Value& request);

private:
    void OnReset() override;
    void CloseLine();

    void OnTransportState(ConnectAttempt attempt, KelTransportState state) override;
    void OnTransportFrames(ConnectAttempt attempt, const std::string& text) override;
    void OnTransportError(ConnectAttempt attempt, int code, const QString& text) override;

    // An event, with one more member when it has one.
    void TellPage(const char* event, const char* member = nullptr, const std::string& value = {}) const;

    KelClient& kelClient_;
    IKelSessionListener& listener_;
    NetworkManager line_;
    ConnectAttempt attempt_ = 0;  // 0: what still arrives is old
};
