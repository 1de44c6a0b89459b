// The line to the Kel server as the session sees it: connect, frames out, news in. NetworkManager is the real
// one; tests put one of their own under the session. UI thread, where no operation ever waits for the
// network.
#pragma once

#include <QString>
#include <cstdint>
#include <string>

// The numbers are those that the pages know.
enum class KelTransportState {
    Disconnected = 0,  // the connection has ended, whoever ended it
    Connecting = 1,
    Connected = 2,
    Failed = 3,  // the attempt came to nothing
};

// What the server speaks, and so what OnTransportFrames() brings.
enum class KelFraming {
    Frames,       // one or more whole frames, one after the other, for ParseWireFrame()
    SeedPackets,  // the text of one packet, decrypted
};

struct KelConnectParams {
    QString host;
    int port = 0;
    KelFraming framing = KelFraming::Frames;
    bool expectWelcome = false;  // the server greets first
    bool sendHello = false;      // ... and wants to be greeted before that
};

// Each Connect() has a number of its own, never 0.
using ConnectAttempt = uint64_t;

// The news of the line. All of them wait in one queue and arrive on the UI thread one by one, in the order in
// which they happened: so the frames that came right before an end arrive before it. News of an attempt that
// has been abandoned meanwhile still arrive, under its number.
class IKelTransportListener {
public:
    virtual ~IKelTransportListener() = default;

    virtual void OnTransportState(ConnectAttempt attempt, KelTransportState state) = 0;

    virtual void OnTransportFrames(ConnectAttempt attempt, const std::string& frames) = 0;

    // What went wrong, right before the state that it leads to. A packet that can't be encrypted or decrypted
    // leads to none. The code is the system's, 0 where it has none.
    virtual void OnTransportError(ConnectAttempt attempt, int code, const QString& text) = 0;
};

class IKelTransport {
public:
    virtual ~IKelTransport() = default;

    // Who takes the news; null: nobody any more. It hears nothing during the call of an operation.
    virtual void SetListener(IKelTransportListener* listener) = 0;

    // Begins a new attempt, after ending whatever there is. Its news end with Failed, or with Connected and
    // at some time Disconnected.
    virtual ConnectAttempt Connect(const KelConnectParams& params) = 0;

    // Ends the connection, or the attempt that is under way, at once. No frame is taken from here on.
    virtual void Disconnect() = 0;

    // False when there is no connection or too much waits already; the frame is then not sent.
    virtual bool SendFrame(uint16_t command, uint32_t invokeId, std::string body) = 0;

    // Why the last connection has ended, for the log.
    virtual QString GetDisconnectReasonText() const = 0;
};
