// A line to the Kel server that a test holds in its hands: it sees what is sent, and says what arrives.
#pragma once

#include <json/value.h>

#include <string>
#include <utility>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/net/IKelTransport.h"
#include "platform/net/WireFrame.h"

class FakeKelTransport : public IKelTransport {
public:
    struct Sent {
        uint16_t command = 0;
        uint32_t invokeId = 0;
        std::string body;
    };
    std::vector<Sent> sent;
    KelConnectParams params;     // of the last Connect()
    ConnectAttempt attempt = 0;  // its number
    bool takesFrames = false;
    QString disconnectReason = "서버가 연결 종료(FIN)";

    void SetListener(IKelTransportListener* listener) override { listener_ = listener; }
    ConnectAttempt Connect(const KelConnectParams& connectParams) override {
        params = connectParams;
        takesFrames = false;
        return ++attempt;
    }
    void Disconnect() override { takesFrames = false; }
    bool SendFrame(uint16_t command, uint32_t invokeId, std::string body) override {
        if (takesFrames) sent.push_back({command, invokeId, std::move(body)});
        return takesFrames;
    }
    QString GetDisconnectReasonText() const override { return disconnectReason; }

    // News for the session, of the current attempt.
    void Say(KelTransportState state) {
        takesFrames = state == KelTransportState::Connected;
        listener_->OnTransportState(attempt, state);
    }
    void Deliver(uint16_t command, uint32_t invokeId, const std::string& body) {
        listener_->OnTransportFrames(attempt, MakeWireFrame(command, invokeId, body).value());
    }
    void DeliverFrames(const std::string& frames) { listener_->OnTransportFrames(attempt, frames); }

    // Answers what was sent last.
    void Reply(const std::string& body) { Deliver(sent.back().command, sent.back().invokeId, body); }

    IKelTransportListener* GetListener() { return listener_; }

private:
    IKelTransportListener* listener_ = nullptr;
};
