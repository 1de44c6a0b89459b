// This PC, shown to somebody who helps: the number to read out or to type, the question whether he may, what
// there is to do while he sees it, and why it has ended. UI thread.
#pragma once

#include <QWidget>
#include <string>

#include "remote/app/core/RemoteCore.h"

namespace rc {

struct GuestStart {
    std::string server;           // the backend's address
    std::string code{};           // that the launch brings; may be empty
    bool issueWhenNoCode = true;  // ask for a number at once
};

class GuestScreen : public QWidget {
public:
    GuestScreen(RemoteCore& core, GuestStart start);  // the core outlives it
};

}  // namespace rc
