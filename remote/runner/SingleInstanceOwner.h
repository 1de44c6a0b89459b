// Only one process in a desktop session stands by for the user's own other devices. A later start that wants
// to do so brings that one to the front, hands its link over, and ends. Starts that show another PC, or this
// one to somebody, take no part in this and run beside it. UI thread.
#pragma once

#include <QStringList>
#include <functional>
#include <optional>
#include <string>

#include "platform/SingleInstance.h"
#include "platform/UiThread.h"

namespace rc {

// Whether the link leads to one of the user's own PCs.
bool IsOwnLaunchUrl(const std::string& url);

// The first argument that is a link at all; empty without one.
std::string FindLaunchUrl(const QStringList& arguments);

// Whether a start with this link, or without one, is to stand by.
bool IsOwnDeviceStart(const std::string& launchUrl);

class SingleInstanceOwner {
public:
    // The folder belongs to the desktop session.
    explicit SingleInstanceOwner(const QString& folder = GetSessionFolder());

    // Takes the role, or hands the link, which may be empty, to whoever has it.
    SingleInstance::Start TryAcquire(const std::string& launchUrl);

    // What another start asks for, from now on and since TryAcquire().
    struct Requests {
        std::function<void()> activate;
        std::function<void(const std::string& url)> launch;
    };
    void SetReceiver(Requests requests);

    // Brings the process that has the role to the front. False when it is this one, or when there is none.
    void ActivateOwner(std::function<void(bool isActivated)> onAnswer);

    // First step of the way out: later starts then wait for the role instead of handing their link to a
    // process that ends.
    void StopListening();
    void Listen();  // for who stays after all

private:
    static QString GetSessionFolder();

    QString folder_;
    std::optional<SingleInstance> role_;
    UiAnchor anchor_;
};

}  // namespace rc
