// The runner's end of the channel "scheme". It keeps a launch until the screens ask for it, attaches the
// viewer page that they name, gives that page its session, and passes the viewer's files on. UI thread.
//
// Each launch has a number, its generation, and whatever still arrives for an earlier one is dropped.
//
// After "attachViewer": the page has loaded, from the expected origin → the launch's nonce is exchanged for a
// session → the page gets the session, the file client starts → somebody ends it. The screens hear how each
// step went by "onViewerEvent".
#pragma once

#include <string>

#include "remote/common/MethodChannel.h"

namespace rc {

class BackendClient;
class IHostCore;
class ViewerFileClient;
class ViewerWebView;

class SchemeChannelHost {
public:
    struct Parts {
        IHostCore& core;
        BackendClient& backend;
        ViewerFileClient& files;
        ViewerWebView& page;
    };
    // All of it outlives this object. The screens' first question comes when the event loop runs: a launch
    // that is handed over before is there in time.
    SchemeChannelHost(const Parts& parts, MethodChannel::End& channel);
    ~SchemeChannelHost();
    SchemeChannelHost(const SchemeChannelHost&) = delete;
    SchemeChannelHost& operator=(const SchemeChannelHost&) = delete;

    // Takes a link, from the command line or from another start of the program. It ends the session that
    // runs, whichever side this is. But a link to one's own PC is dropped meanwhile, and so is one to a guest
    // without a code while this PC is shown.
    void HandleLaunch(const std::string& url);
};

}  // namespace rc
