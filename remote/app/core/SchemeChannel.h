// The screens' end of the channel "scheme": why the program was started, and the viewer page, which the
// runner shows in the window. UI thread.
#pragma once

#include <QString>
#include <functional>
#include <optional>

#include "platform/UiThread.h"
#include "remote/app/core/FileTransferBus.h"
#include "remote/app/core/LaunchSignal.h"
#include "remote/app/core/Observable.h"
#include "remote/app/core/RemoteServer.h"
#include "remote/common/MethodChannel.h"

namespace rc {

enum class ViewerEventKind {
    LocalEnded,
    PeerEnded,
    ConnectionLost,
    HostPermissionDenied,  // only from runners for other desktops; ours never says so
    Injected,              // the page has its session
    NoNonce,
    OriginMismatch,
    HttpError,       // code: the status
    ResourceError,   // code: the engine's own
    ExchangeFailed,  // detail: why
};

struct ViewerNativeEvent {
    int64_t gen = 0;  // of the launch that the page belongs to
    ViewerEventKind kind = ViewerEventKind::LocalEnded;
    int64_t code = 0;
    QString detail{};
};

// "localEnded" and so on: what the end of a session is called everywhere.
QString ToString(ViewerEventKind kind);

// The guest whose PC the user wants to see.
struct GuestSessionInfo {
    QString label{};
    bool joined = false;
    QString inviteUrl{};
    QString connectCode{};
    std::optional<int64_t> expiresIn{};  // seconds
};

enum class ViewerAttachResult { Attached, StaleGeneration, ChannelError };

class SchemeChannel {
public:
    explicit SchemeChannel(MethodChannel::End& channel);  // outlives it
    ~SchemeChannel();
    SchemeChannel(const SchemeChannel&) = delete;
    SchemeChannel& operator=(const SchemeChannel&) = delete;

    // Takes the launches from now on. The first one may be none: the user has started the program himself. It
    // is dropped when a later one has come before it.
    void Attach(std::function<void(const LaunchSignal&)> onLaunch,
                std::function<void(const std::optional<LaunchSignal>&)> onInitialLaunch);

    // ---- The viewer page

    Observable<ViewerNativeEvent> viewerEvent;
    Observable<std::optional<GuestSessionInfo>> guest;
    FileTransferBus fileBus;

    void AttachViewer(int64_t gen, const RemoteServer& server,
                      std::function<void(ViewerAttachResult)> onAnswer);
    void SetViewerInset(int height);  // what the page leaves free at the top; 44 at first
    void PickViewerFiles();

private:
    MethodAnswer Handle(const std::string& method, const rcjson::Value& arguments);
    void OnLaunch(const rcjson::Value& payload);
    bool OnViewerEvent(const rcjson::Value& event);
    void OnGuestInfo(const rcjson::Value& info);

    MethodChannel::End& channel_;
    std::function<void(const LaunchSignal&)> onLaunch_;
    bool launchEventSeen_ = false;
    int viewerInset_ = 44;
    UiAnchor anchor_;
};

}  // namespace rc
