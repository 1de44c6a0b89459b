#include "remote/app/core/FileTransferBus.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "remote/app/core/ChannelCalls.h"

namespace rc {

namespace {

QString DescribeStartError(const std::string& reason) {
    static const std::map<std::string, const char*> texts = {
        {"notReady", "파일 채널이 아직 준비되지 않았습니다"},
        {"oversize", "전송 상한(256MB)을 넘습니다"},
        {"tooManyEntries", "항목이 너무 많습니다 (최대 8192)"},
        {"badPath", "보낼 수 없는 이름이 포함돼 있습니다"},
        {"duplicateTopLevel", "같은 이름이 중복됐습니다"},
        {"unreadable", "읽을 수 없는 항목이 있습니다"}};
    const auto found = texts.find(reason);
    if (found != texts.end()) return found->second;
    return "전송을 시작하지 못했습니다 (" + QString::fromStdString(reason) + ")";
}

}  // namespace

void FileTransferBus::Handle(const rcjson::Value& event) {
    const std::string kind = event.GetString("kind");
    if (kind == "ask") {
        if (const std::optional<FileAsk> decoded = FileAsk::Decode(event)) TakeAsk(*decoded);
    } else if (kind == "askClosed") {
        CloseAsk(event.GetInt("askId", -1));
    } else if (kind == "progress") {
        if (const std::optional<FileProgress> progress = FileProgress::Decode(event)) Merge(*progress);
    } else if (kind == "channel") {
        const bool isReady = event.GetBool("ready");
        isReady ? error.Set({}) : ResetTransfers();  // it may say that nothing can be sent
        ready.Set(isReady);
    } else if (kind == "error") {
        if (transfers_.empty()) current.Set({});  // a former one would hide the error
        error.Set(DescribeStartError(event.GetString("reason")));
    } else {
        Log(Logger::Core, LogLevel::Warn, "알 수 없는 파일 이벤트: " + kind);
    }
}

void FileTransferBus::TakeAsk(const FileAsk& one) {
    if (std::ranges::count(asks_, one.askId, &FileAsk::askId) > 0) return;
    asks_.push_back(one);
    if (!ask.Get() && !nextAsk_.IsActive()) ShowOldestAsk();
}

// The next one waits for a moment: a click that was meant for this one would answer it.
void FileTransferBus::CloseAsk(int64_t askId) {
    std::erase_if(asks_, [askId](const FileAsk& one) { return one.askId == askId; });
    if (!ask.Get() || ask.Get()->askId != askId) return;
    ask.Set({});
    nextAsk_.StartOnce(std::chrono::seconds(1));
}

void FileTransferBus::ShowOldestAsk() {
    if (!asks_.empty()) ask.Set(asks_.front());
}

void FileTransferBus::ForgetAsks() {
    asks_.clear();
    nextAsk_.Stop();
    ask.Set({});
}

void FileTransferBus::Merge(const FileProgress& progress) {
    const auto last = lastSeq_.find(progress.token);
    if (last != lastSeq_.end() && last->second >= progress.seq) return;
    lastSeq_[progress.token] = progress.seq;
    const auto known = std::ranges::find(transfers_, progress.token, &FileProgress::token);
    if (known == transfers_.end()) {
        transfers_.push_back(progress);
    } else {
        *known = progress;
    }
    if (progress.IsFinished()) {
        lastSeq_.erase(progress.token);
        std::erase_if(transfers_, std::mem_fn(&FileProgress::IsFinished));
    }
    current.Set(transfers_.empty() ? progress : transfers_.front());
}

void FileTransferBus::ResetTransfers() {
    lastSeq_.clear();
    transfers_.clear();
    current.Set({});
}

void FileTransferBus::Reset() {
    ResetTransfers();
    ForgetAsks();
    ready.Set(false);
    error.Set({});
}

void FileTransferBus::Respond(int64_t askId, bool accept) {
    CloseAsk(askId);
    Tell(channel_, logger_, "respondFileAsk", rcjson::Object{{"askId", askId}, {"accept", accept}});
}

void FileTransferBus::Cancel() {
    Tell(channel_, logger_, "cancelFileTransfer");
}

}  // namespace rc
