// This PC, shown to somebody who helps: the number to read out or to type, the question whether he may, what
// there is to do while he sees it, and why it has ended. UI thread.
#pragma once

#include <QWidget>
#include <functional>
#include <string>

#include "remote/app/GuestCards.h"
#include "remote/app/Widgets.h"
#include "remote/app/core/RemoteCore.h"

namespace rc {

struct GuestStart {
    std::string server;  // the backend's address
    std::string code{};  // that the launch brings; without one, the backend gives a number
};

class GuestScreen : public QWidget {
public:
    // The core outlives it. It tells when the user goes on after the end of a session, by typing a number,
    // say: the program isn't to close by itself any more.
    GuestScreen(RemoteCore& core, GuestStart start, std::function<void()> onGoesOn = {});

private:
    enum class Way { Code, Issue };  // by a number that somebody has told the user, or by one of his own
    void Begin(Way way);
    void Start();
    void GoOn(Way way);  // after an end
    void EnterManually();
    void Install();
    void MaybeApprove();
    void ForgetApproval();
    void OnCoreState();
    void OnEnd();

    GuestCard ChooseCard() const;
    void Refresh();
    GuestActions MakeActions();

    RemoteCore& core_;
    const std::string server_;
    const std::function<void()> onGoesOn_;

    RemoteCore::CodeFrom codeFrom_ = RemoteCore::CodeFrom::Link;
    QString code_{};            // as it stands in the field
    QString codeEnd_{};         // why there is no session by it, or none any more
    Way way_ = Way::Code;       // of the session that runs, or the last one
    CoreStatus status_{};       // of that
    bool isAnnounced_ = false;  // that the desktop will ask, too
    bool isRunning_ = false;    // or on its way
    bool showsEnd_ = false;     // until the user goes on
    bool isApproved_ = false;   // by the switch
    GuestCard::Download download_ = GuestCard::Download::None;

    Switch* autoAccept_;
    QWidget* place_;    // of the card
    GuestCard card_{};  // that cardView_ shows
    QWidget* cardView_ = nullptr;
    UiAnchor anchor_;
};

}  // namespace rc
