#include "remote/app/GuestScreen.h"

#include <utility>

#include "platform/WhileAlive.h"
#include "remote/app/FileTransferCards.h"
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
      cards_(new QWidget) {
    constexpr int kMaxWidth = 460;
    auto* rows = new QVBoxLayout(cards_);
    rows->setContentsMargins({});
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(MakeCentredPage(
        {autoAccept_, new FileAware(core_.fileBus, cards_), new FileProgressBar(core_.fileBus)}, kMaxWidth));
    connect(autoAccept_, &QPushButton::toggled, this, [this] {
        MaybeApprove();
        Refresh();
    });
    core_.status.Listen(this, [this] { OnCoreState(); });

    if (!NormalizeConnectCode(start.code).empty()) {
        code_ = GroupConnectCode(QString::fromStdString(start.code));
        Begin(Way::Code);
    } else if (start.issueWhenNoCode && start.code.empty()) {
        Begin(Way::Issue);
    } else {
        Refresh();
    }
}

// ---- What the user does

void GuestScreen::Begin(Way way) {
    way_ = way;
    isRunning_ = true;
    hasBegun_ = false;
    isApproved_ = false;
    end_.reset();
    codeError_.clear();
    download_ = Download::None;
    if (way == Way::Issue) {
        autoAccept_->setChecked(false);
        core_.StartGuestIssue(server_);
    } else {
        core_.StartGuest(server_, NormalizeConnectCode(code_.toStdString()));
    }
    Refresh();
}

void GuestScreen::EnterManually() {
    way_ = Way::Code;
    end_.reset();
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
    if (isApproved_ || !autoAccept_->isChecked() || GetStatus().state != CoreState::AwaitingApproval) return;
    isApproved_ = true;
    core_.ApproveGuest();
}

// ---- What the runner tells

void GuestScreen::OnCoreState() {
    const CoreStatus& status = core_.status.Get();
    if (!isRunning_) {
        if (end_ && end_->updateAvailable && status.updateAvailable) end_ = status;
        return Refresh();
    }
    // One that couldn't begin says nothing else before.
    if (status.state == CoreState::Starting || status.state == CoreState::Error) hasBegun_ = true;
    if (!hasBegun_) return;

    MaybeApprove();
    if (status.HasEnded()) {
        isRunning_ = false;
        isApproved_ = false;
        autoAccept_->setChecked(false);
        if (way_ == Way::Issue || status.updateAvailable) {
            end_ = status;
        } else if (status.state == CoreState::Error) {
            const char* usual = "코드가 맞지 않거나 만료되었습니다. 상담원에게 다시 확인해 주세요.";
            codeError_ = status.GetMessage().isEmpty() ? usual : status.GetMessage();
        }
    }
    Refresh();
}

CoreStatus GuestScreen::GetStatus() const {
    if (!isRunning_) return {};
    return hasBegun_ ? core_.status.Get() : CoreStatus{.state = CoreState::Starting};
}

// ---- What is shown

GuestCard GuestScreen::ChooseCard() const {
    if (isRunning_) {
        const CoreStatus status = GetStatus();
        GuestCard card{.kind = Kind::Waiting, .message = status.GetMessage()};
        if (!status.peer.isEmpty()) card.peer = status.GetPeerName();
        if (status.state == CoreState::Connected) card.kind = Kind::Sharing;
        if (status.state == CoreState::AwaitingApproval) return {.kind = Kind::Approval, .peer = card.peer};
        if (way_ == Way::Issue) card.number = status.GetConnectCode();
        if (!card.number.isEmpty()) {
            card.message = "상담원에게 이 번호를 불러 주세요.\n상담원이 연결하면 허용할지 먼저 물어볼게요.";
        }
        return card;
    }
    if (!end_) return {.kind = Kind::CodeEntry, .message = codeError_};
    if (end_->updateAvailable) {
        const Download offer = end_->updateDownload ? Download::Offered : Download::None;
        return {.kind = Kind::Update,
                .message = end_->GetMessage(),
                .download = download_ == Download::None ? offer : download_,
                .canReissue = way_ == Way::Issue};
    }
    return {.kind = end_->state == CoreState::Error ? Kind::Failed : Kind::Ended,
            .message = end_->GetMessage()};
}

// The same card stays as it is: the mouse may be over it, or somebody types in it.
void GuestScreen::Refresh() {
    autoAccept_->setEnabled(!isApproved_ && GetStatus().state != CoreState::Connected);
    GuestCard card = ChooseCard();
    if (card == card_) return;
    card_ = std::move(card);
    QWidget* view = MakeGuestCard(card_, code_,
                                  {.onEdited =
                                       [this](const QString& code) {
                                           code_ = code;
                                           if (onGoesOn_) onGoesOn_();
                                       },
                                   .onSubmit = [this] { Begin(Way::Code); },
                                   .onStop =
                                       [this] {
                                           hasBegun_ = true;  // whatever ends now, nothing runs any more
                                           core_.Stop();
                                       },
                                   .onApprove = [this] { core_.ApproveGuest(); },
                                   .onDecline = [this] { core_.DeclineGuest(); },
                                   .onReissue = [this] { Begin(Way::Issue); },
                                   .onEnterManually = [this] { EnterManually(); },
                                   .onInstall = [this] { Install(); }});
    Replace(cardView_, view, *cards_->layout());
    setFocusProxy(cardView_->focusProxy());
    setFocus();
}

}  // namespace rc
