// What happens to files in a session: the questions that wait for the user's answer, the transfers, and why
// one couldn't begin. There is one for each end of the line: this PC being shown, and the viewer. UI thread.
#pragma once

#include <QString>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/Timer.h"
#include "remote/app/core/FileLog.h"
#include "remote/app/core/FileTransfers.h"
#include "remote/app/core/Observable.h"
#include "remote/common/MethodChannel.h"

namespace rc {

class FileTransferBus {
public:
    // The channel takes the user's answers, and outlives it.
    FileTransferBus(MethodChannel::End& channel, Logger logger) : channel_(channel), logger_(logger) {}

    Observable<std::optional<FileAsk>> ask;           // the oldest question without an answer
    Observable<std::optional<FileProgress>> current;  // the oldest that runs, else the last one
    Observable<bool> ready;                           // files can be sent
    Observable<QString> error;                        // why the last one couldn't begin; empty at first

    // What "onFileEvent" brings.
    void Handle(const rcjson::Value& event);

    // Nobody waits for an answer any more.
    void ForgetAsks();

    // Nothing of a session reaches the next one.
    void Reset();

    // The question disappears before the runner has heard the answer.
    void Respond(int64_t askId, bool accept);
    void Cancel();

private:
    void TakeAsk(const FileAsk& one);
    void CloseAsk(int64_t askId);
    void ShowOldestAsk();
    void Merge(const FileProgress& progress);
    void ResetTransfers();

    MethodChannel::End& channel_;
    const Logger logger_;
    std::deque<FileAsk> asks_;  // without an answer, the oldest first
    Timer nextAsk_{[this] { ShowOldestAsk(); }};
    std::vector<FileProgress> transfers_;     // that run
    std::map<std::string, int64_t> lastSeq_;  // by token
};

}  // namespace rc
