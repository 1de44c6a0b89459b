// One run of showing this PC to somebody, from the backend's word that there is a session to its end. It
// lives for that run only, so nothing of it reaches the next one.
//
// Three kinds of threads work in it, and none ever waits for the UI thread:
//   its worker     applies what the others have posted (PendingChanges), captures, encodes and sends
//   the channels'  take what the viewer says; "ctrl" applies his input at once
//   the UI thread  makes choices for the user, and hears how the session stands
// Two locks keep them apart: `inputLock_`, under which input is applied, which may take seconds while a text
// is typed; and inside of it `lock_`, for moments, under which all that is shared lies.
//
// Topics have files of their own: .Control.cpp (what the viewer says), .Input.cpp, .Scope.cpp (what he sees),
// .Capture.cpp (pictures through the relay), .WebRtc.cpp (pictures that the screens publish).
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "platform/UiThread.h"
#include "remote/runner/desktop/DesktopDuplicator.h"
#include "remote/runner/desktop/H264Encoder.h"
#include "remote/runner/desktop/InputInjector.h"
#include "remote/runner/files/TransferEndpoint.h"
#include "remote/runner/host/ClipboardSync.h"
#include "remote/runner/host/InputScopeFilter.h"
#include "remote/runner/host/MediaConfig.h"
#include "remote/runner/host/Negotiation.h"
#include "remote/runner/host/ShareTarget.h"
#include "remote/runner/host/WebRtcPublisherPort.h"
#include "remote/runner/line/ExchangeResult.h"
#include "remote/runner/line/RelayChannel.h"

namespace rc {

enum class HostMode { Host, Guest, OwnDevice };

// What goes on counting from one session to the next.
struct HostCounters {
    std::atomic<int64_t> publishEpoch = 0;
    int transferScope = 0;
};

class HostSession {
public:
    struct Surroundings {  // outlive the session
        RelayChannelFactory makeChannel;
        Clipboard& clipboard;
        WebRtcPublisherPort* publisher;  // null when there is none
        HostCounters& counters;

        // Called on any thread, in order. States and details: RemoteHostCore.h.
        std::function<void(const std::string& state, const std::optional<std::string>& detail)> report;

        // What happens to files: see ViewerFileClient. Any thread.
        std::function<void(const rcjson::Object& event)> onFileEvent;

        // The last call: from now on the session can be destroyed without waiting.
        std::function<void()> onFinished;

        // Any thread. The answer comes on the UI thread, and tells whether the screen is locked.
        std::function<void(std::function<void(bool isLocked)> onAnswer)> lockScreen;
    };
    struct Terms {
        HostMode mode = HostMode::Host;
        ExchangeResult session;
        bool needsApproval = false;  // nothing is shown or taken before ApproveGuest()
        bool holdForSource = false;  // nothing is shown before SelectSource()
    };

    // ---- UI thread

    HostSession(Surroundings surroundings, Terms terms);

    // Ends it, and waits for the end: a second at most when the relay doesn't listen.
    ~HostSession();
    HostSession(const HostSession&) = delete;
    HostSession& operator=(const HostSession&) = delete;

    // Begins to end it, for the user.
    void Stop();
    void ReportError(const std::string& text) { EndSession(EndReason::Error, text); }  // any thread

    // The user lets the viewer in.
    void ApproveGuest();

    // What the user has chosen, which is one of those that the viewer may choose among. Not on an own device:
    // its user is the viewer.
    void SelectSource(const ShareTarget& selected, const std::vector<ShareTarget>& approved);

    // False once it is known that the picture goes through the relay: then there are only displays.
    bool CanShowWindows();

    void KeepCardOffSharedWindow();

    void RespondFileAsk(int64_t askId, bool accept);
    void CancelFileTransfer();

private:
    enum class EndReason { Local, PeerEnded, ConnectionLost, Error };

    // A change of what is shown.
    struct ScopeChange {
        ShareTarget target;  // of a window that the viewer wants only the handle is known
        int replyId = 0;     // of his request; 0 when he hasn't asked
        bool isLocal = false;
        uint64_t generation = 0;  // of the user's choice
    };

    // What other threads want of the worker. A later wish of one kind replaces the former.
    struct PendingChanges {
        bool keyframeRequested = false;
        bool sendShareScopeState = false;
        bool sendMediaConfigState = false;
        std::optional<bool> relayVideo{};  // settled now: whether the picture goes through the relay
        std::optional<ScopeChange> scopeChange{};
        bool returnToDisplay = false;  // from a window that has gone
        std::optional<MediaConfigRequest> mediaConfig{};
        std::optional<std::string> clipboardText{};

        // What the publisher has done:
        struct AnswerApplied {
            int64_t epoch = -1;
            int scopeGeneration = 0;
            std::string revision;
        };
        std::optional<AnswerApplied> answerApplied{};
        std::optional<bool> switched{};
        struct Configured {
            bool ok = false;
            MediaConfig config;
            std::string requestId;
        };
        std::optional<Configured> configured{};
    };

    // What the viewer's end knows of the picture that the screens publish: with "peerRelayV1" his input
    // counts only once he sees what it is meant for.
    struct PeerOffer {
        int64_t epoch = -1;
        int scopeGeneration = 0;
        std::string answerRevision{};
        bool answerApplied = false;
    };

    struct Shared {
        std::optional<Selection> selection;  // from then on the relay and we agree
        bool wasRelayReached = false;        // before that, nobody could come
        bool ctrlConnected = false;
        bool mediaConnected = false;
        std::optional<int64_t> viewerLeftMs{};  // and nobody has come since
        bool IsViewerThere() const { return selection && !viewerLeftMs; }
        bool mayHaveLeftUnheard = false;  // our line was away, and he has said nothing since
        bool guestApproved = false;       // whoever is there now
        bool active = false;              // the viewer may see the screen now

        bool endAnnounced = false;  // the relay knows already
        EndReason endReason = EndReason::Local;

        ShareTarget shown;
        bool holdForSource = false;
        bool switching = false;           // between two targets: nothing may be shown or typed
        uint64_t approvedGeneration = 0;  // counts the user's choices
        uint64_t appliedGeneration = 0;   // the one that is shown
        bool IsChoicePending() const { return appliedGeneration != approvedGeneration; }
        std::optional<ShareTarget> approvedSource;
        std::vector<ShareTarget> approvedSources;
        std::vector<DisplayInfo> announcedDisplays;  // whose numbers the viewer knows

        int scopeGeneration = 1;
        PeerOffer offer;
        // With "peerRelayV1": his end shows what is shared now.
        bool IsSeen() const { return offer.answerApplied && offer.scopeGeneration == scopeGeneration; }

        bool publisherStarted = false;
        std::optional<int> switchReplyId;  // an answer that waits for the publisher
        QSize publishedSize;               // of the source, as the publisher says; empty at first

        PendingChanges pending;
    };

    bool HasFeature(std::string_view feature);
    bool IsPeerRelay() { return HasFeature("peerRelayV1"); }
    bool IsWebRtcVideo() { return HasFeature("webrtcVideo"); }

    // For the worker's next pass.
    template <typename Change>
    void Post(Change change) {
        const std::lock_guard guard(lock_);
        change(shared_.pending);
    }

    // ---- Any thread

    // After every change of a condition: says whether the viewer may see the screen now, and tells the user
    // when that begins.
    void StateName();
    void ReportWaiting();  // nobody is there, or the line is away

    // Whatever ends the session first is what the user hears of.
    void EndSession(EndReason reason, const std::string& error = {});

    bool IsActive();  // the viewer may see the screen now
    bool CanControl();
    bool IsOpen() const;  // whoever is there may see what is shown; under lock_, as the next one
    bool IsViewerAllowed() const;
    bool IsPublishing();  // the screens publish the picture, or are about to
    void SendControl(uint16_t command, const rcjson::Value& body);
    void Answer(uint16_t command, uint32_t id, const rcjson::Value& body);

    // ---- The worker

    void WorkerMain();
    bool SetUpRelayChannels();
    void OpenMediaChannel();  // does nothing when it is open
    RelayChannelConfig MakeChannelConfig(const char* name, const std::vector<std::string>& features) const;
    void OnFileEvent(const rcjson::Object& event);  // any thread
    void DoPeriodicDuties();
    void KeepMediaWithinReach();
    void GiveUpViewer();
    void ApplyPendingMediaChanges();
    void RunCaptureLoop();
    void TearDown();
    void ReportEnd();
    void WaitForWork(std::chrono::milliseconds limit);

    // ---- What the viewer says: the channel "ctrl"

    void OnControlFrame(const Frame& frame);
    void OnCtrlHello(const rcjson::Value& reply);
    void OnCtrlStatus(const RelayChannel& channel, bool connected, bool final, const std::string& message);
    void NegotiateFeatures(const rcjson::Value& message);
    void OnSessionEvent(const rcjson::Value& body);
    bool MayHaveLeftUnheard();
    void OnViewerThere();
    void OnViewerLeft();
    void OnChannelRotation(const rcjson::Value& body);
    void OnClipboard(const rcjson::Value& body);

    void OnInput(const rcjson::Value& body);
    void ApplyWindowScopedInput(const rcjson::Value& body);  // under inputLock_, as the next three
    bool ApplyScopedEvent(const rcjson::Value& event);
    bool CheckWindowScope(const SharedWindowState& window);  // false once the shared window has gone
    void ReleaseInput();
    void ReleaseForgottenInput();  // takes the lock itself
    // Takes inputLock_ for the worker. A text that is being typed ends there: it could take seconds.
    std::unique_lock<std::mutex> InterruptInput();
    void OnSpecialInput(uint32_t id, const rcjson::Value& body);
    bool CheckScopeGeneration(const rcjson::Value& body);

    // ---- What he sees

    void OnShareScopeRequest(uint32_t id, const rcjson::Value& body);
    void RefuseScope(uint32_t id, int code);  // any thread
    std::optional<ShareTarget> ReadWantedTarget(const rcjson::Value& body);
    bool MayShow(const ShareTarget& target);
    void ApplyScopeChange(const ScopeChange& change);
    void ApplyRelayScope(const ScopeChange& change);
    void ApplyWebRtcScope(const ScopeChange& change);
    void SwitchTo(const ShareTarget& target, const ScopeChange& change);
    void SetTarget(const ShareTarget& target);  // for the input, too
    bool IsNewestChoice(const ScopeChange& change);
    void FinishLocalChoice(const ScopeChange& change);
    void ApplyShareScope(int replyId);             // tells the viewer
    rcjson::Value DescribeAllowedChoices() const;  // under lock_
    bool PollShareScope();                         // false when what is shown isn't there any more
    bool FollowSharedWindow();
    void RefreshOwnDeviceChoices();
    bool OnMonitorsChanged();  // false once they have, which ends the session

    // ---- Pictures through the relay

    void RunRelayVideo();
    bool InitCapture();
    std::string OpenCapture();  // what is wrong, for the user
    bool RecreateEncoder(QSize size);
    void RecoverCapture();
    void EncodeAndSend(const CapturedFrame& frame);
    void SendVideoFrame(const EncodedUnit& unit, const CapturedFrame& frame);
    QSize GetPictureSize();
    void ApplyMediaConfig(const MediaConfigRequest& request);
    void SendMediaConfig(const std::string& requestId);
    void ServeKeyframe();

    // ---- Pictures that the screens publish

    bool HasPublisher() const;
    bool PrepareWebRtc();
    void FollowMonitors();  // which may come and go until the user has said yes
    void SettleMonitors();  // for he has
    void RunWebRtcVideo();
    void StartPublisher();
    void StopPublisher();
    WebRtcPublishParams MakePublishParams(int64_t epoch);
    void InstallPublisherHandlers();
    void OnWebRtcSignal(const rcjson::Value& body, const std::string& text);
    bool TakePeerAnswer(const rcjson::Value& body);
    void ApplyAnswer(const PendingChanges::AnswerApplied& answer);
    void ApplySwitched(bool ok);
    void ApplyConfigured(const PendingChanges::Configured& configured);
    void SettleSwitch();
    void ConfigurePublisher(const MediaConfigRequest& request);

    const Surroundings surroundings_;
    const Terms terms_;
    const int64_t tokenDeadlineMs_;
    std::atomic<bool> stopRequested_ = false;  // set under lock_

    std::mutex lock_;
    std::condition_variable wake_;  // the worker, when it is over
    Shared shared_;

    std::mutex inputLock_;
    std::atomic<bool> isInputInterrupted_ = false;
    InputInjector injector_;
    InputScopeFilter inputFilter_;
    ShareTarget inputTarget_;  // what the viewer's input is meant for
    int64_t lastInputMs_ = 0;

    const std::unique_ptr<RelayChannel> ctrl_;
    const std::unique_ptr<RelayChannel> media_;
    ClipboardSync clipboard_;
    std::unique_ptr<rcfile::TransferEndpoint> files_;  // until it is over

    // Settled before the channels start:
    bool webrtcMode_ = false;

    // Of a session that publishes. They change under inputLock_, and must stay once something is shown.
    std::vector<DisplayInfo> displays_;
    DesktopGeometry geometry_;

    // The worker's own:
    bool areMonitorsSettled_ = false;
    ShareTarget target_;
    ShareTarget lastDisplay_;  // where an own device goes back to from a window
    MediaConfig mediaConfig_;
    DesktopDuplicator duplicator_;
    H264Encoder encoder_;
    int failedOpenings_ = 0;  // of the capture, one after the other
    std::chrono::steady_clock::time_point nextPicture_;
    bool keyframeExpected_ = false;
    uint32_t frameSequence_ = 0;
    QSize announcedSize_;
    int64_t lastKeyframeMs_ = 0;
    int64_t lastKeepAliveMs_ = 0;
    int64_t lastSecondMs_ = 0;
    int64_t lastScopePollMs_ = 0;
    bool wasWindowInFront_ = false;
    int64_t lastChoicePollMs_ = 0;
    std::vector<WindowEntry> ownDeviceWindows_;

    UiAnchor anchor_;
    std::thread worker_;
};

}  // namespace rc
