// The cards of GuestScreen: one for each step on the way to help, and for its end. UI thread.
#pragma once

#include <QFrame>
#include <functional>

namespace rc {

struct GuestCard {
    enum class Kind { None, CodeEntry, Permission, Waiting, Approval, Sharing, Ended, Failed, Update };
    Kind kind = Kind::None;
    QString message{};  // empty for the card's own words
    QString peer{};     // who wants to help, or does: "이두리 님"
    QString number{};   // for the user to read out

    // Of an update.
    enum class Download { None, Offered, Running, Refused };
    Download download = Download::None;
    bool canReissue = false;

    bool operator==(const GuestCard&) const = default;
};

struct GuestActions {
    std::function<void(const QString& code)> onEdited;
    std::function<void()> onSubmit;
    std::function<void()> onPermit;
    std::function<void()> onStop;
    std::function<void()> onApprove;
    std::function<void()> onDecline;
    std::function<void()> onReissue;
    std::function<void()> onEnterManually;
    std::function<void()> onInstall;
};

// The code is what the user has typed so far.
QFrame* MakeGuestCard(const GuestCard& card, const QString& code, const GuestActions& actions);

// "123-456", and "123-4" on the way there. What can't become a number stays as it is.
QString GroupConnectCode(const QString& text);

}  // namespace rc
