// The viewer's end of file transfer: while this PC shows another one, files go both ways over a channel of
// their own. What comes in lands in the user's download folder, or on the clipboard when it was copied there.
// UI thread; it never waits for a disk or the line.
#pragma once

#include <QStringList>
#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <vector>

#include "platform/Timer.h"
#include "platform/UiThread.h"
#include "remote/common/Json.h"
#include "remote/runner/line/ExchangeResult.h"
#include "remote/runner/line/RelayChannel.h"

class Clipboard;

namespace rcfile {
class TransferEndpoint;
}

namespace rc {

class ViewerFileClient {
public:
    ViewerFileClient(RelayChannelFactory makeChannel, Clipboard& clipboard);

    // Stops, and waits until everything is tidied up: whoever ends the program limits that.
    ~ViewerFileClient();
    ViewerFileClient(const ViewerFileClient&) = delete;
    ViewerFileClient& operator=(const ViewerFileClient&) = delete;

    // What happens, for the screens. It is called from the event loop, never from within a call below.
    //
    //     {"kind": "channel", "ready": true}       files can be sent; again after each interruption
    //     {"kind": "ask", "askId": 1, …}           the other side offers files: RespondFileAsk()
    //     {"kind": "askClosed", "askId": 1}        nobody needs the answer any more
    //     {"kind": "progress", "token": "…", …}    with "outcome" once a transfer has ended
    //     {"kind": "error", "reason": "oversize"}  a send couldn't begin
    //     {"kind": "sessionEnded", "gen": 1}       the relay says that the session is over: Stop()
    using EventSink = std::function<void(const rcjson::Value& event)>;
    void SetEventSink(EventSink sink) { sink_ = std::move(sink); }

    // Begins for a session, and ends the former one. The generation is the launch's.
    void Start(const ExchangeResult& result, int32_t generation);

    // Ends all transfers and closes what is asked. May be called at any time.
    void Stop();

    // Offers files and folders to the other side, once those before have gone. The mode is "clipboard" for
    // what the user has copied.
    void SendFiles(const QStringList& paths, const std::string& mode = "explicit");

    void RespondFileAsk(int64_t askId, bool accept);
    void CancelTransfer();

private:
    void Tell(int run, const rcjson::Value& event);

    const RelayChannelFactory makeChannel_;
    Clipboard& clipboard_;
    EventSink sink_;
    std::unique_ptr<rcfile::TransferEndpoint> endpoint_;
    Timer ticker_;
    int run_ = 0;                             // another number after each start and stop
    std::vector<std::future<void>> endings_;  // of former sessions
    UiAnchor anchor_;
};

}  // namespace rc
