#include "remote/runner/host/ClipboardSync.h"

#include <mutex>
#include <optional>

#include "platform/Clipboard.h"
#include "remote/common/Log.h"

namespace rc {

namespace {

constexpr size_t kMaxText = 1024 * 1024;

}  // namespace

struct ClipboardSync::State {
    State(Clipboard& clipboard, std::function<void(const std::string&)> send)
        : clipboard(clipboard), send(std::move(send)) {}

    void OnRead(const std::string& text, uint64_t readRun, bool isFirst);

    Clipboard& clipboard;

    std::mutex lock;
    std::function<void(const std::string&)> send;  // empty once nobody is there any more
    std::optional<uint64_t> seenChange;
    std::string lastText;  // that both have, or that is none of the viewer's business
    uint64_t run = 0;      // the newest question to the clipboard: only its answer counts
};

ClipboardSync::ClipboardSync(Clipboard& clipboard, std::function<void(const std::string&)> send)
    : state_(std::make_shared<State>(clipboard, std::move(send))) {}

ClipboardSync::~ClipboardSync() {
    const std::lock_guard guard(state_->lock);
    state_->send = {};
}

void ClipboardSync::Poll() {
    const uint64_t change = state_->clipboard.GetChangeCount();
    uint64_t run = 0;
    bool isFirst = false;
    {
        const std::lock_guard guard(state_->lock);
        if (state_->seenChange == change) return;
        isFirst = !std::exchange(state_->seenChange, change);
        run = ++state_->run;
    }
    state_->clipboard.ReadText(
        [=, state = state_](const QString& text) { state->OnRead(text.toStdString(), run, isFirst); });
}

void ClipboardSync::State::OnRead(const std::string& text, uint64_t readRun, bool isFirst) {
    const std::lock_guard guard(lock);
    if (readRun != run || !send) return;
    const bool isNew = !isFirst && lastText != text;
    // Forgotten when it isn't sent: the viewer may bring back what he had before.
    lastText = text.size() <= kMaxText ? text : "";
    if (text.size() > kMaxText) {
        Log(LogLevel::Warn, "host 클립보드 1 MiB 초과 — 전송 포기");
    } else if (isNew && !text.empty()) {
        send(text);
    }
}

void ClipboardSync::Pause() {
    const std::lock_guard guard(state_->lock);
    state_->seenChange.reset();
    state_->lastText.clear();
    ++state_->run;
}

void ClipboardSync::Apply(const std::string& text) {
    {
        const std::lock_guard guard(state_->lock);
        if (text == state_->lastText && state_->seenChange == state_->clipboard.GetChangeCount()) return;
    }
    if (!state_->clipboard.WriteText(QString::fromStdString(text))) return;
    const std::lock_guard guard(state_->lock);
    state_->seenChange = state_->clipboard.GetChangeCount();
    state_->lastText = text;
    ++state_->run;
}

}  // namespace rc
