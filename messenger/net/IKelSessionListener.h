// Who hears what happens to the Kel session: the bridge. UI thread.
#pragma once

#include <json/value.h>

#include <QString>

#include "messenger/net/IKelTransport.h"

enum class KelConnection {
    Up,    // the line stands; the sign-in on it (HI) follows
    Down,  // the session was ended or its line lost: time to schedule a reconnect, or to complete a logout
    LoginFailed,  // the line was up, but HI was refused or unanswered, or another HiAsync() takes its place.
                  // The pages must hear that it is down; what follows is the business of HiAsync()'s caller
};

class IKelSessionListener {
public:
    virtual ~IKelSessionListener() = default;

    // What the server sends unasked. The body may have any shape, also null.
    virtual void OnPush(int commandCode, const Json::Value& body) = 0;

    virtual void OnConnectionState(KelConnection connection) = 0;

    // The line's own news, for pages that watch it. The session has already acted on them.
    virtual void OnTransportStatus(KelTransportState state) = 0;
    virtual void OnTransportError(int code) = 0;
};
