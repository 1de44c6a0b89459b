#include "remote/app/ViewerBand.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QHBoxLayout>

#include "remote/app/FileTransferCards.h"
#include "remote/app/Widgets.h"

namespace rc {

namespace {

using namespace std::chrono_literals;

constexpr int kIconSize = 26;

// True also once he is there, of which nobody tells.
QString DescribeInvitation(const GuestSessionInfo& guest) {
    constexpr int64_t kMinute = 60;
    if (!guest.expiresIn) return "고객이 접속할 때 입력하는 코드입니다";
    return "링크 유효 " + QString::number(*guest.expiresIn / kMinute) + "분";
}

}  // namespace

GuestInviteBanner::GuestInviteBanner(SchemeChannel& scheme)
    : scheme_(scheme),
      icon_(new IconView("support", kIconSize, Tone::Busy)),
      title_(new CutText("", "state")),
      detail_(new CutText("", "detail")),
      copyCode_(
          MakeButton("코드 복사", "main", [this] { Copy(scheme_.guest.Get()->connectCode, "접속 코드"); })),
      copyLink_(
          MakeButton("링크 복사", "other", [this] { Copy(scheme_.guest.Get()->inviteUrl, "안내 링크"); })) {
    setFixedHeight(kHeight);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addStretch();
    texts->addWidget(title_);
    texts->addWidget(detail_);
    texts->addStretch();
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(16, 0, 12, 0);
    row->setSpacing(10);
    row->addWidget(icon_);
    row->addLayout(texts, 1);
    row->addWidget(copyCode_);
    row->addWidget(copyLink_);
    row->addWidget(MakeIconButton("close", "닫기", [this] { scheme_.guest.Set({}); }));
    notice_.setSingleShot(true);
    connect(&notice_, &QTimer::timeout, this, [this] { Refresh(); });
    scheme_.guest.Listen(this, [this] {
        Refresh();
        setVisible(scheme_.guest.Get().has_value());
    });
    Refresh();
    if (!scheme_.guest.Get()) hide();
}

void GuestInviteBanner::Refresh() {
    if (!scheme_.guest.Get()) return;
    const GuestSessionInfo& guest = *scheme_.guest.Get();
    SetRole(this, guest.joined ? "joined band" : "waiting band");
    icon_->Show(guest.joined ? "person" : "support", guest.joined ? Tone::Good : Tone::Busy);
    if (guest.joined) {
        title_->setText((guest.label.isEmpty() ? "게스트" : guest.label) + " 연결됨");
    } else {
        title_->setText("접속 코드 " + (guest.connectCode.isEmpty() ? "-" : guest.connectCode));
    }
    notice_.stop();
    detail_->setText(DescribeInvitation(guest));
    detail_->setHidden(guest.joined);
    copyCode_->setHidden(guest.joined || guest.connectCode.isEmpty());
    copyLink_->setHidden(guest.joined || guest.inviteUrl.isEmpty());
}

// The page covers all that is below, so the notice has its place up here.
void GuestInviteBanner::Copy(const QString& text, const QString& name) {
    QGuiApplication::clipboard()->setText(text);
    detail_->setText(name + " 복사됨");
    notice_.start(2s);
}

ViewerFileToolbar::ViewerFileToolbar(SchemeChannel& scheme) {
    FileTransferBus& bus = scheme.fileBus;
    setProperty("role", "band");
    QPushButton* send = MakeButton("파일 보내기", "other", [&scheme] { scheme.PickViewerFiles(); });
    send->setIcon(MakeIcon("attach"));
    auto* hint = new CutText("", "detail");
    const auto refresh = [=, this, &bus] {
        const QString& error = bus.error.Get();
        send->setEnabled(bus.ready.Get());
        hint->setText(error.isEmpty() ? "창에 파일을 끌어놓아도 전송됩니다" : error);
        SetRole(hint, error.isEmpty() ? "detail" : "error");
        hint->setHidden(bus.current.Get().has_value());
        setFixedHeight(bus.ask.Get() ? kQuestionHeight : kHeight);
    };
    auto* usual = new QWidget;
    auto* row = new QHBoxLayout(usual);
    row->setContentsMargins(12, 0, 12, 0);
    row->addWidget(send);
    row->addWidget(new FileProgressBar(bus), 1);
    row->addWidget(hint, 1);
    Fill(*this, new FileAware(bus, usual));
    bus.ready.Listen(this, refresh);
    bus.error.Listen(this, refresh);
    bus.current.Listen(this, refresh);
    bus.ask.Listen(this, refresh);
    refresh();
}

}  // namespace rc
