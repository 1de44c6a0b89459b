#include "remote/app/OwnDeviceStandby.h"

#include <QLineEdit>

#include "platform/WhileAlive.h"
#include "remote/app/PrivacyButtons.h"
#include "remote/app/Widgets.h"

namespace rc {

namespace {

struct PhaseLook {
    const char* text;
    const char* role;
    const char* icon;
    Tone tone;
};

PhaseLook GetLook(OwnDevicePhase phase) {
    switch (phase) {
        case OwnDevicePhase::Registering:
            return {"기기 등록 중…", "busy", "hourglass", Tone::Busy};
        case OwnDevicePhase::Waiting:
            return {"연결 대기 중", "good", "check-circle", Tone::Good};
        case OwnDevicePhase::Connecting:
            return {"연결하는 중…", "busy", "hourglass", Tone::Busy};
        case OwnDevicePhase::Connected:
            return {"원격 연결 중", "good", "screen-share", Tone::Good};
        case OwnDevicePhase::Removed:
            return {"메신저에서 이 기기를 지웠어요 — [다시 대기 켜기] 를 누르면 다시 대기해요", "detail",
                    "link-off", Tone::Faint};
        default:
            return {"대기할 수 없어요", "error", "error", Tone::Error};
    }
}

// Its text begins where that of the setting below it does.
QFrame* MakeCardLikeSetting(const char* role, const std::vector<QWidget*>& rows) {
    QFrame* card = MakeFrame(role, rows);
    card->layout()->setContentsMargins(17, 13, 13, 13);
    return card;
}

QWidget* MakePermissionNotice(RemoteCore& core, const std::vector<PrivacyPane>& missing) {
    QStringList names;
    for (const PrivacyPane pane : missing) names << GetDisplayName(pane);
    const QString text =
        names.join("·") +
        " 권한을 허용해야 원격으로 화면을 보고 조작할 수 있어요. 시스템 설정 > 개인정보 보호 및 "
        "보안에서 QZ Remote 을(를) 켜 주세요.";
    return WithKey("own-device-permission",
                   MakeCardLikeSetting("error notice",
                                       {MakeText("권한이 필요해요", "state"), MakeParagraph(text, "text"),
                                        MakePrivacyButtons(core, missing)}));
}

}  // namespace

OwnDeviceStandby::OwnDeviceStandby(RemoteCore& core, IOwnDeviceController& controller)
    : core_(core),
      controller_(controller),
      name_(WithKey("own-device-name", new CutText("", "title"))),
      icon_(new IconView("hourglass", 20, Tone::Busy)),
      status_(WithKey("own-device-status", MakeParagraph("", "busy"))),
      message_(WithKey("own-device-message", new CutText("", "detail", 6))),
      retry_(WithKey("own-device-retry", MakeButton("", "main", [this] { controller_.RetryNow(); }))),
      account_(new CutText("", "detail", 2)),
      noticePlace_(MakeColumn({})),
      autoStartPlace_(MakeColumn({})) {
    QPushButton* signOut = MakeButton("로그아웃", "other", [this] { controller_.SignOut(); });
    auto* rows = new QVBoxLayout(this);
    rows->setContentsMargins({});
    rows->addWidget(MakeColumn({MakeCard(), noticePlace_, autoStartPlace_}));
    rows->addWidget(WithKey("own-device-sign-out", signOut), 0, Qt::AlignRight);
    noticePlace_->hide();

    controller_.state.Listen(this, [this] { ShowState(); });
    controller_.profile.Listen(this, [this] { ShowState(); });  // it has the name
    controller_.autoStart.Listen(this, [this] { ShowAutoStart(); });
    ShowState();
    ShowAutoStart();
}

QWidget* OwnDeviceStandby::MakeCard() {
    auto* name = new QHBoxLayout;
    name->addWidget(name_, 1);
    name->addWidget(MakeIconButton("edit", "이름 바꾸기", [this] { Rename(); }));
    auto* status = new QHBoxLayout;
    status->addWidget(icon_, 0, Qt::AlignTop);
    status->addWidget(status_, 1);
    QFrame* card = MakeCardLikeSetting("card", {});
    auto* rows = static_cast<QVBoxLayout*>(card->layout());
    rows->addLayout(name);
    rows->addLayout(status);
    rows->addWidget(message_);
    rows->addWidget(retry_);
    rows->addWidget(account_);
    return card;
}

void OwnDeviceStandby::ShowState() {
    const OwnDeviceState& state = controller_.state.Get();
    const PhaseLook look = GetLook(state.phase);
    name_->setText(controller_.GetDeviceName());
    icon_->Show(look.icon, look.tone);
    status_->setText(look.text);
    SetRole(status_, look.role);
    message_->setText(state.message);
    message_->setHidden(state.message.isEmpty());
    const bool isRemoved = state.phase == OwnDevicePhase::Removed;
    retry_->setText(isRemoved ? "다시 대기 켜기" : "지금 다시 시도");
    retry_->setVisible(isRemoved || state.phase == OwnDevicePhase::Error);
    account_->setText(state.account + " 계정 · " + QString::fromStdString(controller_.GetServerOrigin()));
}

// ---- Settings

void OwnDeviceStandby::ShowAutoStart() {
    const AutoStartStatus& status = controller_.autoStart.Get();
    autoStartPlace_->setVisible(status.supported);
    const char* text =
        status.requiresApproval ? "시스템에서 허용이 필요해요." : "컴퓨터를 켜고 로그인하면 바로 대기해요.";
    if (!autoStart_ || autoStart_->accessibleDescription() != text) {
        auto* choice = WithKey("own-device-auto-start", new Switch("로그인 시 자동 시작", text));
        // Not clicked(): a screen reader doesn't click.
        connect(choice, &QPushButton::toggled, this, [this](bool isOn) {
            if (isOn != controller_.autoStart.Get().enabled) controller_.SetAutoStart(isOn);
        });
        Replace(autoStart_, choice, *autoStartPlace_->layout());
    }
    static_cast<Switch*>(autoStart_)->setChecked(status.enabled);
}

void OwnDeviceStandby::Rename() {
    constexpr int kMaxName = 40;
    constexpr int kWidth = 280;
    auto* field = WithKey("own-device-name-field", new QLineEdit(controller_.GetDeviceName()));
    field->setMaxLength(kMaxName);
    field->setMinimumWidth(kWidth);
    field->selectAll();
    QDialog* dialog = MakeDialog(this, "기기 이름", {field, MakeText("비우면 컴퓨터 이름을 써요.", "detail")},
                                 "저장", EnterMeans::Accept);
    connect(dialog, &QDialog::accepted, this, [this, field] { controller_.Rename(field->text()); });
    field->setFocus();
    dialog->open();
}

// ---- What the desktop allows

// Nobody looks at a window in the tray, which is where this PC waits most of the time.
void OwnDeviceStandby::showEvent(QShowEvent*) {
    constexpr std::chrono::seconds kPeriod(3);
    permissionTimer_.StartRepeating(kPeriod);
    CheckPermissions();
}

void OwnDeviceStandby::hideEvent(QHideEvent*) {
    permissionTimer_.Stop();
}

void OwnDeviceStandby::CheckPermissions() {
    core_.HostPermissionStatus(WhileAlive(anchor_.GetTarget(), [this](const HostPermissions& permissions) {
        if (permissions == permissions_) return;
        permissions_ = permissions;
        const std::vector<PrivacyPane> missing = permissions.GetMissing();
        noticePlace_->setHidden(missing.empty());
        Replace(notice_, missing.empty() ? nullptr : MakePermissionNotice(core_, missing),
                *noticePlace_->layout());
    }));
}

}  // namespace rc
