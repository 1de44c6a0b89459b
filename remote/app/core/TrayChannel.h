// The screens' end of the channel "tray": what the program's icon in the tray says and offers. UI thread.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "platform/UiThread.h"
#include "remote/common/MethodChannel.h"

namespace rc {

struct TrayState {
    std::string status;
    bool active = false;              // somebody sees this PC
    bool canDisconnect = false;       // the menu offers it
    std::optional<bool> autoStart{};  // unknown: the menu doesn't offer it

    bool operator==(const TrayState&) const = default;
};

class TrayChannel {
public:
    explicit TrayChannel(MethodChannel::End& channel);  // outlives it
    ~TrayChannel();
    TrayChannel(const TrayChannel&) = delete;
    TrayChannel& operator=(const TrayChannel&) = delete;

    // What the user chooses in the menu: "disconnect", "toggleAutoStart".
    void Attach(std::function<void(const std::string& action)> onAction);

    // Without a state there is no icon. What the runner knows already isn't sent again.
    void Update(const std::optional<TrayState>& state);

    // Whether the window may be hidden: false when there is no icon to bring it back.
    void TellWindowHidden(std::function<void(bool mayHide)> onAnswer);

private:
    void Invoke(const char* method, rcjson::Value arguments, std::function<void(bool isDone)> onAnswer);

    MethodChannel::End& channel_;
    bool isShown_ = false;
    std::optional<TrayState> sent_;
    UiAnchor anchor_;
};

}  // namespace rc
