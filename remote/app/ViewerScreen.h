// Another PC in this window: a band at the top for its files and its guest, below it the page that the runner
// shows, or in their place why there is nothing to see, and what can be done about it. UI thread.
#pragma once

#include <QWidget>
#include <functional>
#include <optional>

#include "platform/UiThread.h"
#include "remote/app/core/RemoteCore.h"
#include "remote/app/core/SchemeChannel.h"

namespace rc {

class ViewerScreen : public QWidget {
public:
    struct Actions {
        std::function<void()> onAttached;  // once: until then the window had better stay hidden
        std::function<void(const QString& detail)> onEnded;
        std::function<void()> onClose;
    };
    // Core and channel outlive it.
    ViewerScreen(RemoteCore& core, SchemeChannel& scheme, int64_t gen, RemoteServer server, Actions actions);

private:
    void Attach();
    void OnViewerEvent();
    void OnCoreState();
    void Install();
    void Fail(ViewerEventKind kind, const QString& detail = {});
    void Refresh();
    QWidget* MakeErrorPage();  // null while there is none
    void SyncInset();

    RemoteCore& core_;
    SchemeChannel& scheme_;
    const int64_t gen_;
    const RemoteServer server_;
    Actions actions_;

    std::optional<ViewerEventKind> ended_{};
    std::optional<ViewerEventKind> failure_{};
    QString failureDetail_{};
    std::optional<CoreStatus> update_{};  // how the newer version stands that the server asks for

    QWidget* live_;
    QWidget* error_ = nullptr;  // in its place
    UiAnchor anchor_;
};

}  // namespace rc
