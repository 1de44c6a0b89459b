#include "remote/app/HostScreen.h"

#include <QApplication>
#include <QEvent>
#include <QMouseEvent>
#include <QVBoxLayout>
#include <QWindow>
#include <utility>

#include "platform/DesktopPortal.h"
#include "remote/app/FileTransferCards.h"
#include "remote/app/PrivacyButtons.h"
#include "remote/app/Widgets.h"

namespace rc {

namespace {

struct StateLook {
    const char* label;
    Tone tone;
};

StateLook GetLook(const CoreStatus& status) {
    switch (status.state) {
        case CoreState::Idle:
            return {"대기", Tone::Faint};
        case CoreState::Starting:
            return {"시작 중", Tone::Busy};
        case CoreState::Waiting:
            return {"뷰어 대기", Tone::Busy};
        case CoreState::AwaitingApproval:
            return {"연결 허용 대기", Tone::Busy};
        case CoreState::Connected:
            return {status.viewOnly ? "화면 공유 중" : "원격제어 중", Tone::Good};
        case CoreState::Ended:
            return {"종료", Tone::Faint};
        case CoreState::Error:
            return {"오류", Tone::Error};
    }
    return {};
}

QString MakeTitle(const CoreStatus& status, const std::optional<QString>& ownDevice) {
    const QString label = GetLook(status).label;
    if (!ownDevice) return "QZ Remote — " + label;
    if (status.state != CoreState::Connected) return "내 기기 원격 — " + label;
    return "내 기기 원격 연결 중" + (ownDevice->isEmpty() ? "" : " — " + *ownDevice);
}

QString MakeDetail(const CoreStatus& status) {
    const QString message = status.GetMessage();
    const bool isSeen = status.state == CoreState::Connected && !status.peer.isEmpty();
    return message.isEmpty() && isSeen ? status.GetPeerName() + "이 이 PC를 보고 있어요" : message;
}

// How the session stands, and what can be done about it. A question about files takes the place of the texts:
// the buttons always stay.
class StatusRow : public QWidget {
public:
    StatusRow(RemoteCore& core, const HostScreen::Actions& actions, std::optional<QString> ownDevice)
        : core_(core),
          ownDevice_(std::move(ownDevice)),
          icon_(new IconView("screen-share", kIconSize, Tone::Faint)),
          title_(new CutText("", "state")),
          detail_(new CutText("", "detail", 3)),
          change_(MakeIconButton("swap", "공유 대상 변경", actions.onChangeSource)),
          stop_(MakeIconButton(
              "stop", ownDevice_ ? "끊기" : "세션 중단", [this] { core_.Stop(); }, Tone::Error)),
          close_(MakeIconButton("close", "창 닫기", actions.onClose)),
          canChange_(actions.onChangeSource != nullptr) {
        texts_ = new QVBoxLayout;
        texts_->setSpacing(2);
        texts_->addWidget(title_);
        texts_->addWidget(detail_);
        auto* state = new QWidget;
        auto* stateRow = new QHBoxLayout(state);
        stateRow->setContentsMargins(14, 8, 0, 8);
        stateRow->setSpacing(12);
        stateRow->addWidget(icon_);
        auto* middle = new QVBoxLayout;
        middle->addStretch();
        middle->addLayout(texts_);
        middle->addStretch();
        stateRow->addLayout(middle, 1);
        auto* row = new QHBoxLayout(this);
        row->setContentsMargins(0, 0, 8, 0);
        row->setSpacing(4);
        row->addWidget(new FileAware(core_.fileBus, state), 1);
        for (QPushButton* button : {change_, stop_, close_}) row->addWidget(button);
        core_.status.Listen(this, [this] { Refresh(); });
        Refresh();
    }

private:
    static constexpr int kIconSize = 26;

    void Refresh() {
        const CoreStatus& status = core_.status.Get();
        icon_->Show("screen-share", GetLook(status).tone);
        title_->setText(MakeTitle(status, ownDevice_));
        const QString detail = MakeDetail(status);
        detail_->setText(detail);
        detail_->setToolTip(MakeTip(detail));
        detail_->setHidden(detail.isEmpty());
        // The picker would cover the desktop's own question, and have nothing to offer before the answer.
        const bool isAsked = UsesPortal() && status.state == CoreState::Starting;
        change_->setHidden(status.HasEnded() || isAsked || !canChange_);
        stop_->setHidden(status.HasEnded());
        close_->setHidden(!status.HasEnded());
        Replace(
            permissions_,
            status.IsPermissionError() ? MakePrivacyButtons(core_, status.GetMissingPermissions()) : nullptr,
            *texts_);
    }

    RemoteCore& core_;
    const std::optional<QString> ownDevice_;
    IconView* icon_;
    QLabel* title_;
    QLabel* detail_;
    QPushButton* change_;
    QPushButton* stop_;
    QPushButton* close_;
    const bool canChange_;
    QVBoxLayout* texts_;
    QWidget* permissions_ = nullptr;
};

}  // namespace

HostScreen::HostScreen(RemoteCore& core, Actions actions, std::optional<QString> ownDevice)
    : onContentHeight_(actions.onContentHeight) {
    auto* session = new QWidget;
    auto* rows = new QVBoxLayout(session);
    rows->setContentsMargins({});
    rows->setSpacing(0);
    rows->addWidget(new StatusRow(core, actions, std::move(ownDevice)), 1);
    rows->addWidget(new FileProgressBar(core.fileBus));
    QFrame* frame = MakeFrame("window", {session});
    frame->layout()->setContentsMargins({});
    Fill(*this, frame);
}

bool HostScreen::event(QEvent* event) {
    const bool isHandled = QWidget::event(event);
    if (event->type() == QEvent::LayoutRequest || event->type() == QEvent::Resize) TellHeight();
    return isHandled;
}

void HostScreen::TellHeight() {
    const int height = layout()->hasHeightForWidth() ? layout()->totalHeightForWidth(width())
                                                     : layout()->sizeHint().height();
    if (std::exchange(height_, height) != height && onContentHeight_) onContentHeight_(height);
}

void HostScreen::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) pressedAt_ = event->globalPosition();
}

// Not with the press: after a mere click, the desktop would let the window follow the mouse until the next
// one.
void HostScreen::mouseMoveEvent(QMouseEvent* event) {
    if (!pressedAt_) return;
    const QPointF way = event->globalPosition() - *pressedAt_;
    if (way.manhattanLength() < QApplication::startDragDistance()) return;
    pressedAt_.reset();
    window()->windowHandle()->startSystemMove();
}

void HostScreen::mouseReleaseEvent(QMouseEvent*) {
    pressedAt_.reset();
}

}  // namespace rc
