// The runner's end of the channel "own_device" in a test's hands: the keyring, the browser, this PC's name.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "remote/common/MethodChannel.h"

class FakeDesktop {
public:
    explicit FakeDesktop(rc::MethodChannel& channel) {
        channel.GetRunnerEnd().SetHandler(
            [this](const std::string& method, const rcjson::Value& arguments, const auto& reply) {
                const bool isAsked = isLocked && arguments.GetBool("ask");
                const bool isUnheard = isSilent && method.starts_with("secure");
                if (!isUnheard && (!isAsked || !isUserAway)) reply(Handle(method, arguments));
            });
    }

    std::optional<std::string> login;  // in the keyring
    bool isLocked = false;             // it refuses whoever may not ask; its user opens it for the others
    bool opensWhenAsked = true;
    bool isUserAway = false;  // and its question stays on the screen
    int passwordQuestions = 0;
    bool takesLogins = true;
    bool isSilent = false;  // the keyring

    std::string deviceName = "office.example";
    bool isAutoStarted = false;
    bool hasBrowser = true;
    std::vector<std::string> openedUrls;
    std::vector<int64_t> activatedPids;
    bool hasNewerVersion = false;
    int newerVersionStarts = 0;

private:
    rc::MethodAnswer Handle(const std::string& method, const rcjson::Value& arguments) {
        using rc::MethodAnswer;
        if (method.starts_with("secure") && isLocked) {
            const bool mayAsk = arguments.GetBool("ask");
            if (mayAsk) ++passwordQuestions;
            if (!mayAsk || !opensWhenAsked) return MethodAnswer::Error("LOCKED", "");
            isLocked = false;
        }
        if (method == "secureRead") return MethodAnswer::Success(login ? *login : rcjson::Value());
        if (method == "secureWrite") {
            if (takesLogins) login = arguments.GetString("value");
            return MethodAnswer::Success(takesLogins);
        }
        if (method == "secureDelete") {
            login.reset();
            return MethodAnswer::Success(true);
        }
        if (method == "deviceName") return MethodAnswer::Success(deviceName);
        if (method == "setAutoStart") isAutoStarted = arguments.GetBool("enabled");
        if (method == "setAutoStart" || method == "autoStartStatus") {
            return MethodAnswer::Success(rcjson::Object{{"supported", true}, {"enabled", isAutoStarted}});
        }
        if (method == "openBrowser") {
            openedUrls.push_back(arguments.GetString("url"));
            return MethodAnswer::Success(hasBrowser);
        }
        if (method == "activateOtherInstance") {
            activatedPids.push_back(arguments.GetInt("pid"));
            return MethodAnswer::Success(true);
        }
        if (method == "hasNewerVersion") return MethodAnswer::Success(hasNewerVersion);
        if (method == "startNewerVersion") {
            ++newerVersionStarts;
            return MethodAnswer::Success(true);
        }
        return MethodAnswer::NotImplemented();
    }
};
