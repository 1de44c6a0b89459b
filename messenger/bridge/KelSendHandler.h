// Lets pages send the Kel server commands that the program itself has no use for. The bridge owns it. UI
// thread.
#pragma once

#include "messenger/page/ICommandHandler.h"

class CKelSendHandler final : public ICommandHandler {
public:
    // Sends the command of the name "commandName". The answer calls "_kelSendCallback" or "_kelSendError"
    // with the page's "requestId". A name that there isn't gets none.
    void kelSend(const JsRequestContext& context, const Json::Value& request);

private:
    UiAnchor anchor_;
};
