// The only way between the runner (sessions, transport, input) and the screens: a named channel with a
// handler at each end. Who calls goes on at once. Calls and answers arrive as posted calls of the UI thread,
// in the order in which they were made, and never inside one another. UI thread.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/UiThread.h"
#include "remote/common/Json.h"

namespace rc {

struct MethodAnswer {
    enum class Kind {
        Value,
        Error,           // the other end says why it can't
        NotImplemented,  // it doesn't know this method
        NoHandler,       // nobody is there
    };

    // What handlers answer with. Codes are in capitals: "BAD_ARGS".
    static MethodAnswer Success(rcjson::Value value = {}) { return {Kind::Value, std::move(value), {}, {}}; }
    static MethodAnswer Error(std::string code, std::string message, rcjson::Value details = {}) {
        return {Kind::Error, std::move(details), std::move(code), std::move(message)};
    }
    static MethodAnswer NotImplemented() { return {Kind::NotImplemented, {}, {}, {}}; }

    Kind kind = Kind::Value;
    rcjson::Value value;  // of an error: its details
    std::string code;
    std::string message;

    bool IsValue() const { return kind == Kind::Value; }
};

inline MethodAnswer BadArguments(std::string message) {
    return MethodAnswer::Error("BAD_ARGS", std::move(message));
}

class MethodChannel {
public:
    using Reply = std::function<void(MethodAnswer)>;

    // Answers now or later, once.
    using Handler =
        std::function<void(const std::string& method, const rcjson::Value& arguments, Reply reply)>;

    class End {
    public:
        // An empty one takes the former away.
        void SetHandler(Handler handler) { handler_ = std::move(handler); }

        // Calls the other end's handler. Nobody has to wait for the answer.
        void Invoke(std::string method, rcjson::Value arguments = {}, Reply onAnswer = {});

    private:
        friend class MethodChannel;
        void Handle(const std::string& method, const rcjson::Value& arguments, const Reply& reply);

        End* other_ = nullptr;
        Handler handler_;
        UiAnchor anchor_;
    };

    MethodChannel();
    MethodChannel(const MethodChannel&) = delete;
    MethodChannel& operator=(const MethodChannel&) = delete;

    End& GetRunnerEnd() { return runner_; }
    End& GetAppEnd() { return app_; }

private:
    End runner_;
    End app_;
};

// All that there are. They live as long as the program's window.
struct MethodChannels {
    MethodChannel scheme;     // launches, and the viewer
    MethodChannel core;       // the host's session
    MethodChannel ownDevice;  // what the screens need of this desktop
    MethodChannel tray;
    MethodChannel webrtc;  // the picture that the screens publish
};

}  // namespace rc
