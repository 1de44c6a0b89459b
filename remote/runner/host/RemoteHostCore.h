// Shows this PC to somebody: at most one session at a time, from the backend's word to the end. UI thread; it
// never waits, except at the program's end.
//
// What the screens hear of a session, in this order:
//     "starting"          with what to answer, where the desktop itself asks the user
//     "waiting"           with the number to read out; or with a text, when the line is away or he has left
//     "awaitingApproval"  somebody is there; with the name that he has for this PC
//     "connected"         with a word on it when he can only look
//     "ended"             "localEnded", "peerEnded" or "connectionLost"
//     "error"             with a text for the user, in place of "ended"
// "notice" comes at any time, and changes nothing.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/UiThread.h"
#include "remote/runner/host/HostSession.h"
#include "remote/runner/line/BackendClient.h"
#include "remote/runner/update/GuestUpdate.h"
#include "remote/runner/viewer/IHostCore.h"

namespace rc {

struct StateReport {
    std::string state;
    std::optional<std::string> detail;
    bool viewOnly = false;  // his desktop lets nobody control it
    bool ownDevice = false;
    std::string peer{};         // who sees this PC, or wants to; empty when the backend doesn't know
    std::string connectCode{};  // never part of the detail, which is logged: whoever has it could see this PC

    // With "error" and "notice": the backend wants a newer version of this program.
    struct Update {
        std::string address;  // of its installer; empty when there is none that may be opened
        bool isLaunched = false;
    };
    std::optional<Update> update{};
};

// A display or window as the screens name it.
struct SourceId {
    std::string kind;  // "display" or "window"
    int64_t id = 0;

    bool operator==(const SourceId&) const = default;
};

class RemoteHostCore : public IHostCore {
public:
    struct Surroundings {  // outlive it
        RelayChannelFactory makeChannel;
        Clipboard& clipboard;
        WebRtcPublisherPort* publisher = nullptr;
    };
    explicit RemoteHostCore(Surroundings surroundings);
    ~RemoteHostCore() override;

    void SetStateCallback(std::function<void(const StateReport&)> callback) {
        onState_ = std::move(callback);
    }
    void SetFileEventCallback(std::function<void(const rcjson::Object&)> callback) {
        onFileEvent_ = std::move(callback);
    }

    // ---- Beginning. Each ends the session that runs, and begins once that is over. What happens then, also
    // what is wrong with the arguments, is told by reports.

    void Start(const std::string& baseUrl, bool holdForSource);  // with the pending nonce
    // Only who has typed the code himself may have said yes by that, if the backend takes it so. Any web page
    // can open a link with one.
    void StartGuest(const std::string& baseUrl, const std::string& code, bool isTyped);
    void StartGuestIssue(const std::string& baseUrl);  // the backend gives the code

    // For the user's own other device. Only when nothing else runs, or is about to.
    bool IsFree() const { return !IsRunning() && !pendingNonce_; }
    void StartOwnDevice(const std::string& baseUrl, const std::string& hostNonce);

    void SetPendingNonce(const std::string& nonce) override { pendingNonce_ = nonce; }
    bool IsRunning() const override { return isBusy_ || waiting_; }
    void Stop() override;

    void NoteUpdate(const std::string& baseUrl, const ExchangeResult& refusal) override;

    // ---- What the user decides

    void ApproveGuest();
    void DeclineGuest();
    rcjson::Value ListShareSources();
    // False once it is known that a session can only show displays.
    bool CanShareWindows() const;
    // False when one of them is gone, or wasn't in the last list.
    bool SelectShareSource(const SourceId& selected, const std::vector<SourceId>& approved);
    void KeepCardOffSharedWindow();
    void RespondFileAsk(int64_t askId, bool accept);
    void CancelFileTransfer();

    // Brings the newer version, or opens its address. False when neither can be had.
    bool StartUpdateDownload();

private:
    // One of the questions to the backend.
    using Ask = std::function<void(BackendClient& backend, BackendClient::OnResult onResult)>;
    struct Launch {
        HostMode mode = HostMode::Host;
        bool holdForSource = false;
        bool isCodeTyped = false;
        std::string baseUrl;
        Ask ask{};
        const char* problem = nullptr;  // why it can't even begin
    };
    struct Choice {
        ShareTarget selected;
        std::vector<ShareTarget> approved;
    };

    void Begin(Launch launch);
    void BeginWaiting();
    void AskDesktop();
    void OnRefused(const char* reason);
    void ShowSharedMonitors();
    void AskBackend();
    void OnExchanged(const ExchangeResult& result);
    void OnFinished();
    void Report(const std::string& state, const std::optional<std::string>& detail = {});
    std::optional<ShareTarget> FindSource(const SourceId& source) const;

    const Surroundings surroundings_;
    std::function<void(const StateReport&)> onState_;
    std::function<void(const rcjson::Object&)> onFileEvent_;
    HostCounters counters_;
    std::optional<std::string> pendingNonce_;

    std::optional<StateReport::Update> update_;
    GuestUpdate updater_;
    BackendClient backend_;
    std::optional<Launch> waiting_;  // for the end of the session before
    std::optional<Launch> asked_;    // the desktop's user or the backend hasn't answered yet
    HostMode mode_ = HostMode::Host;
    std::string peer_;
    std::string connectCode_;
    bool isBusy_ = false;  // a session has begun, and the user hasn't heard of its end
    std::optional<Choice> choice_;

    std::vector<DisplayInfo> listedDisplays_;
    std::vector<WindowEntry> listedWindows_;

    UiAnchor anchor_;
    std::unique_ptr<HostSession> session_;
};

}  // namespace rc
