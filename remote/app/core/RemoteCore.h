// The screens' end of the channel "core": begins and ends the sessions in which this PC is shown, and tells
// how they go. What goes wrong at the beginning is a status like any other. UI thread.
#pragma once

#include <functional>
#include <string>

#include "platform/UiThread.h"
#include "remote/app/core/CoreStatus.h"
#include "remote/app/core/FileTransferBus.h"
#include "remote/app/core/Observable.h"
#include "remote/app/core/RemoteServer.h"
#include "remote/common/MethodChannel.h"

namespace rc {

class RemoteCore {
public:
    explicit RemoteCore(MethodChannel::End& channel);  // outlives it
    ~RemoteCore();
    RemoteCore(const RemoteCore&) = delete;
    RemoteCore& operator=(const RemoteCore&) = delete;

    Observable<CoreStatus> status;
    Observable<bool> callShare;  // one source at a time may be shown; our own runner never says so
    FileTransferBus fileBus;

    // ---- Each ends the session that runs, and nothing more is told of that one

    enum class HoldForSource { No, Yes };  // nothing is shown before the user has chosen what
    void Start(const RemoteServer& server, HoldForSource hold);
    enum class CodeFrom { Link, User };
    void StartGuest(const std::string& beBaseUrl, const std::string& code, CodeFrom from);
    void StartGuestIssue(const std::string& beBaseUrl);  // the backend gives the code

    // The answer is empty when the runner does it, else the code of its error.
    void StartOwnDevice(const RemoteServer& server, const std::string& hostNonce, const QString& viewerLabel,
                        std::function<void(const std::string& error)> onAnswer);

    void Stop();

    // ---- What the user decides

    void ApproveGuest();
    void DeclineGuest();

    // What the runner doesn't say is granted.
    void HostPermissionStatus(std::function<void(HostPermissions)> onAnswer);
    void OpenPrivacySettings(PrivacyPane pane);

    // Brings the newer version. False when it can't be had.
    void OpenGuestUpdate(std::function<void(bool isUnderWay)> onAnswer);

private:
    MethodAnswer Handle(const std::string& method, const rcjson::Value& arguments);
    void OnState(const rcjson::Value& report);
    void OnNotice(const rcjson::Value& report);
    void InvokeStart(const char* method, rcjson::Object arguments);

    MethodChannel::End& channel_;
    bool isBeginning_ = false;  // the runner may still tell of the session before
    UiAnchor anchor_;
};

}  // namespace rc
