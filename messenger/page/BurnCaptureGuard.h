// The disappearing messages that are on the screen just now, each until its deadline. While there is one, no
// picture of the screen that this program takes may show the messenger's windows.
//
// One for the process. UI thread.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

class CBurnCaptureGuard {
public:
    static CBurnCaptureGuard& Instance();

    // Times are those of ServerNowMs(). Of two deadlines for a message, the earlier one holds.
    void Acquire(const std::string& channelCode, const std::string& chatCode, int64_t deadline);
    void Release(const std::string& channelCode, const std::string& chatCode);
    void ReleaseExpired(int64_t now);
    void ReleaseAll();

    using Message = std::pair<std::string, std::string>;  // channel code and chat code
    std::vector<Message> GetExpired(int64_t now) const;

    bool IsActive() const { return !deadlines_.empty(); }
    // No value when there is none.
    std::optional<int64_t> GetNextDeadline() const;

    // Called when the first message appears: a picture that is being taken must not be finished.
    void SetProtectionStartedCallback(std::function<void()> onStarted) { onStarted_ = std::move(onStarted); }

private:
    std::map<Message, int64_t> deadlines_;
    std::function<void()> onStarted_;
};
