// How the session stands in which this PC is shown, as the runner reports it, and the words for it that every
// screen uses. Any thread.
#pragma once

#include <QString>
#include <chrono>
#include <vector>

namespace rc {

enum class CoreState { Idle, Starting, Waiting, AwaitingApproval, Connected, Ended, Error };

enum class PrivacyPane { ScreenRecording, Accessibility };
QString GetDisplayName(PrivacyPane pane);

// What this desktop lets the program do. Only runners for other desktops than ours ever lack something.
struct HostPermissions {
    bool accessibility = true;
    bool screenRecording = true;

    bool operator==(const HostPermissions&) const = default;

    std::vector<PrivacyPane> GetMissing() const;
};

struct CoreStatus {
    CoreState state = CoreState::Idle;
    QString detail{};  // empty when there is none
    bool viewOnly = false;
    bool ownDevice = false;

    // The backend wants a newer version of this program.
    bool updateAvailable = false;
    bool updateDownload = false;  // it can be had
    bool updateLaunched = false;  // its setup runs

    QString peer{};         // who sees this PC, or wants to; may be empty
    QString connectCode{};  // "123456", for the user to read out while nobody has come yet; may be empty

    bool HasEnded() const { return state == CoreState::Ended || state == CoreState::Error; }
    bool IsControlled() const { return state == CoreState::Connected && !viewOnly; }

    // For the user; empty when there is nothing to say.
    QString GetMessage() const;

    // Who sees this PC, or wants to, as a sentence names him: "이두리 님", "상대방".
    QString GetPeerName() const;

    // The session has ended because this desktop doesn't let the program do something.
    bool IsPermissionError() const;
    std::vector<PrivacyPane> GetMissingPermissions() const;
};

// How long the end of a session is shown before the program closes.
std::chrono::milliseconds GetSessionEndDisplayTime(const QString& detail);

// The sentence for the end of a session, on either side of it; empty for other details.
QString DescribeSessionEnd(const QString& detail);

}  // namespace rc
