// The band above the viewer page: the guest whose PC the user wants to see, and the files that go there or
// come from there. UI thread.
#pragma once

#include <QFrame>
#include <QLabel>
#include <QPushButton>
#include <QTimer>

#include "remote/app/Icons.h"
#include "remote/app/core/SchemeChannel.h"

namespace rc {

// Not there when no guest is invited, or once the user has closed it. Nobody tells when the guest comes.
class GuestInviteBanner : public QFrame {
public:
    static constexpr int kHeight = 64;

    explicit GuestInviteBanner(SchemeChannel& scheme);

private:
    void Refresh();
    void Copy(const QString& text, const QString& name);

    SchemeChannel& scheme_;
    IconView* icon_;
    QLabel* title_;
    QLabel* detail_;
    QPushButton* copyCode_;
    QPushButton* copyLink_;
    QTimer notice_;  // runs while the detail tells what was copied
};

class ViewerFileToolbar : public QFrame {
public:
    static constexpr int kHeight = 44;
    static constexpr int kQuestionHeight = 168;

    explicit ViewerFileToolbar(SchemeChannel& scheme);
};

}  // namespace rc
