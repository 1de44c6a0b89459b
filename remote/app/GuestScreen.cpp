#include "remote/app/GuestScreen.h"

#include <QApplication>
#include <QVBoxLayout>
#include <utility>

#include "platform/DesktopPortal.h"
#include "platform/WhileAlive.h"
#include "remote/app/FileTransferCards.h"
#include "remote/app/OutOfTheWay.h"
#include "remote/common/Text.h"

namespace rc {

namespace {

using Kind = GuestCard::Kind;
using Download = GuestCard::Download;

}  // namespace

GuestScreen::GuestScreen(RemoteCore& core, GuestStart start, std::function<void()> onGoesOn)
    : core_(core),
      server_(std::move(start.server)),
      onGoesOn_(std::move(onGoesOn)),
      autoAccept_(new Switch("이번 연결 자동 수락", "상담원 연결 시 화면 공유와 원격 제어를 허용합니다.")),
      place_(new QWidget) {
    constexpr int kMaxWidth = 460;
    (new QVBoxLayout(place_))->setContentsMargins({});
    // Nothing is asked about files before somebody is there, and then the switch does nothing.
    auto* top = new FileAware(core_.fileBus, autoAccept_);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(
        MakeScrollArea(MakeCentredPage({top, place_, new FileProgressBar(core_.fileBus)}, kMaxWidth)));
    connect(autoAccept_, &QPushButton::toggled, this, [this] {
        MaybeApprove();
        Refresh();
    });
    core_.status.Listen(this, [this] { OnCoreState(); });
    if (UsesPortal()) KeepOutOfTheWay(*this, core_);

    if (!NormalizeConnectCode(start.code).empty()) {
        code_ = GroupConnectCode(QString::fromStdString(start.code));
        Begin(Way::Code);
    } else if (start.code.empty()) {
        Begin(Way::Issue);
    } else {
        Refresh();
    }
}

// ---- What the user does

void GuestScreen::Begin(Way way) {
    if (way == Way::Issue) autoAccept_->setChecked(false);
    way_ = way;
    status_ = {};
    showsEnd_ = false;
    isApproved_ = false;
    codeEnd_.clear();
    download_ = Download::None;
    // The desktop's own question covers this window: what to answer is to be read before.
    isAnnounced_ = UsesPortal();
    isAnnounced_ ? Refresh() : Start();
}

void GuestScreen::Start() {
    isAnnounced_ = false;
    isRunning_ = true;
    if (way_ == Way::Issue) {
        core_.StartGuestIssue(server_);
    } else {
        core_.StartGuest(server_, NormalizeConnectCode(code_.toStdString()), codeFrom_);
    }
    Refresh();
}

void GuestScreen::GoOn(Way way) {
    if (onGoesOn_) onGoesOn_();
    Begin(way);
}

void GuestScreen::EnterManually() {
    way_ = Way::Code;
    showsEnd_ = false;
    Refresh();
    if (onGoesOn_) onGoesOn_();
}

void GuestScreen::Install() {
    download_ = Download::Running;
    Refresh();
    core_.OpenGuestUpdate(WhileAlive(anchor_.GetTarget(), [this](bool isUnderWay) {
        if (isUnderWay || download_ != Download::Running) return;
        download_ = Download::Refused;
        Refresh();
    }));
}

void GuestScreen::MaybeApprove() {
    if (isApproved_ || !autoAccept_->isChecked() || status_.state != CoreState::AwaitingApproval) return;
    isApproved_ = true;
    core_.ApproveGuest();
}

// ---- What the runner tells

void GuestScreen::OnCoreState() {
    const CoreStatus& status = core_.status.Get();
    const bool isAboutUpdate = showsEnd_ && status_.updateAvailable && status.updateAvailable;
    if (!isRunning_ && !isAboutUpdate) return;
    status_ = status;
    if (isApproved_ && status_.state == CoreState::Waiting) ForgetApproval();  // somebody else may come
    if (status_.state == CoreState::Connected) isApproved_ = true;
    MaybeApprove();
    if (isRunning_ && status_.HasEnded()) OnEnd();
    Refresh();
}

void GuestScreen::ForgetApproval() {
    isApproved_ = false;
    autoAccept_->setChecked(false);
}

void GuestScreen::OnEnd() {
    isRunning_ = false;
    showsEnd_ = way_ == Way::Issue || status_.updateAvailable;
    if (!showsEnd_) {
        const char* usual = "코드가 맞지 않거나 만료되었습니다. 상담원에게 다시 확인해 주세요.";
        codeEnd_ = status_.GetMessage().isEmpty() ? usual : status_.GetMessage();
    }
    ForgetApproval();
}

// ---- What is shown

GuestCard GuestScreen::ChooseCard() const {
    const QString message = status_.GetMessage();
    const QString peer = status_.peer.isEmpty() ? "" : status_.GetPeerName();
    if (isAnnounced_) return {.kind = Kind::Permission};
    if (isRunning_) {
        if (status_.state == CoreState::AwaitingApproval) return {.kind = Kind::Approval, .peer = peer};
        if (status_.state == CoreState::Connected) {
            return {.kind = Kind::Sharing, .message = message, .peer = peer};
        }
        const QString number = way_ == Way::Issue ? status_.connectCode : "";
        return {.kind = Kind::Waiting, .message = message, .number = number};
    }
    if (!showsEnd_) return {.kind = Kind::CodeEntry, .message = codeEnd_};
    if (!status_.updateAvailable) {
        return {.kind = status_.state == CoreState::Error ? Kind::Failed : Kind::Ended, .message = message};
    }
    const Download offer = status_.updateDownload ? Download::Offered : Download::None;
    return {.kind = Kind::Update,
            .message = message,
            .download = download_ == Download::None ? offer : download_,
            .canReissue = way_ == Way::Issue};
}

// The same card stays as it is: the mouse may be over it, or somebody types in it.
void GuestScreen::Refresh() {
    autoAccept_->setEnabled(!isApproved_);
    GuestCard card = ChooseCard();
    if (card == card_) return;
    card_ = std::move(card);
    Replace(cardView_, MakeGuestCard(card_, code_, MakeActions()), *place_->layout());
    setFocusProxy(cardView_->focusProxy());
    setFocus();
    if (card_.kind == Kind::Approval) QApplication::alert(this);  // the window may be behind others
}

GuestActions GuestScreen::MakeActions() {
    const auto onEdited = [this](const QString& code) {
        code_ = code;
        codeFrom_ = RemoteCore::CodeFrom::User;
        if (onGoesOn_) onGoesOn_();
    };
    return {.onEdited = onEdited,
            .onSubmit = [this] { GoOn(Way::Code); },
            .onPermit = [this] { Start(); },
            .onStop = [this] { core_.Stop(); },
            .onApprove = [this] { core_.ApproveGuest(); },
            .onDecline = [this] { core_.DeclineGuest(); },
            .onReissue = [this] { GoOn(Way::Issue); },
            .onEnterManually = [this] { EnterManually(); },
            .onInstall = [this] { Install(); }};
}

}  // namespace rc
