#include "remote/app/OwnDeviceSignIn.h"

#include <QDateTime>
#include <utility>

#include "platform/WhileAlive.h"
#include "remote/app/QrCodeView.h"
#include "remote/app/Widgets.h"

namespace rc {

namespace {

constexpr char kInvitation[] =
    "SsoQZ 로 로그인하면 이 PC 가 \"내 기기\" 로 등록돼요. 같은 계정의 메신저에서 내 프로필 → [원격] 으로 "
    "승인 없이 바로 접속할 수 있어요.";

constexpr char kQrHint[] =
    "같은 계정으로 로그인한 폰 메신저(또는 폰 카메라)로 QR 을 찍고 승인하면 이 PC 가 내 기기로 등록돼요.";

constexpr char kCodeHint[] =
    "같은 계정 메신저의 내 프로필 → [원격] → [기기 추가] 에서 받은 8자리 코드를 넣어요.";

const char* Describe(SsoLoginError error) {
    switch (error) {
        case SsoLoginError::Browser:
            return "브라우저를 열지 못했어요. 기본 브라우저 설정을 확인해 주세요.";
        case SsoLoginError::Timeout:
            return "로그인이 시간 안에 끝나지 않았어요. 다시 시도해 주세요.";
        case SsoLoginError::Cancelled:
            return "로그인을 취소했어요.";
        case SsoLoginError::Forbidden:
            return "이 계정은 내 기기 원격을 쓸 수 없어요(메신저 미가입 또는 원격 권한 없음).";
        case SsoLoginError::Disabled:
            return "서버에서 내 기기 원격이 꺼져 있어요.";
        case SsoLoginError::Unavailable:
            return "서버가 잠시 로그인을 처리하지 못했어요. 잠시 뒤 다시 로그인해 주세요.";
        case SsoLoginError::InvalidCallback:
            return "로그인 응답이 올바르지 않아요. 다시 시도해 주세요.";
        case SsoLoginError::Exchange:
            return "로그인 마무리에 실패했어요. 네트워크를 확인하고 다시 시도해 주세요.";
    }
    return "";
}

QString DescribeQr(const QrPairView& view) {
    if (view.scanned) return "폰에서 승인 화면을 열었어요 — 승인을 기다리는 중…";
    return QDateTime::fromMSecsSinceEpoch(view.expiresAtMs).toString("HH:mm") + " 까지 쓸 수 있어요.";
}

}  // namespace

OwnDeviceSignIn::OwnDeviceSignIn(IOwnDeviceController& controller, std::function<void()> onBackToGuest)
    : controller_(controller),
      server_(new CutText("", "detail", 2)),
      error_(WithKey("own-device-login-error", new CutText("", "error", 6))),
      qrPlace_(MakeColumn({})),
      code_(WithKey("own-device-pair-code", new QLineEdit)) {
    const std::vector<QWidget*> rows = {
        MakeParagraph(kInvitation, "text"),
        server_,
        error_,
        WithKey("own-device-sign-in", MakeButton("SsoQZ 로그인", "main", [this] { controller_.SignIn(); })),
        MakeFrame("card", {MakeText("폰으로 QR 등록", "state"), MakeParagraph(kQrHint, "detail"), qrPlace_}),
        MakeFrame("card", {MakeText("메신저 코드로 등록", "state"), MakeParagraph(kCodeHint, "detail"),
                           MakeCodeRow()}),
        MakeButton("원격 지원 받기로 돌아가기", "other", std::move(onBackToGuest))};
    Fill(*this, MakeColumn(rows));

    controller_.state.Listen(this, [this] { ShowState(); });
    controller_.profile.Listen(this, [this] { ShowState(); });  // it names the server
    controller_.qrView.Listen(this, [this] { ShowQr(); });
    ShowState();
    Replace(qr_, MakeQr(), *qrPlace_->layout());
}

QWidget* OwnDeviceSignIn::MakeCodeRow() {
    constexpr int kMaxSize = 16;
    code_->setPlaceholderText("코드 8자리");
    code_->setAccessibleName(code_->placeholderText());
    code_->setMaxLength(kMaxSize);
    code_->setInputMethodHints(Qt::ImhPreferUppercase | Qt::ImhNoPredictiveText);
    connect(code_, &QLineEdit::returnPressed, this, [this] { SubmitCode(); });
    auto* all = new QWidget;
    auto* row = new QHBoxLayout(all);
    row->setContentsMargins({});
    row->addWidget(code_, 1);
    row->addWidget(WithKey("own-device-pair-submit", MakeButton("등록", "other", [this] { SubmitCode(); })));
    return all;
}

void OwnDeviceSignIn::ShowState() {
    const OwnDeviceState& state = controller_.state.Get();
    const QString error = state.ssoError ? Describe(*state.ssoError) : state.message;
    server_->setText("서버: " + QString::fromStdString(controller_.GetServerOrigin()));
    error_->setText(error);
    error_->setHidden(error.isEmpty());
}

// The same code stays as it is: a camera may be looking at it.
void OwnDeviceSignIn::ShowQr() {
    if (qrView_ == controller_.qrView.Get()) return;
    qrView_ = controller_.qrView.Get();
    Replace(qr_, MakeQr(), *qrPlace_->layout());
}

QWidget* OwnDeviceSignIn::MakeQr() {
    constexpr int kQrSize = 200;
    constexpr int kMaxWidth = 400;
    constexpr int kSpinnerSize = 32;
    const auto makeStart = [this](const char* key, const char* text) {
        return WithKey(key, MakeButton(text, "other", [this] { controller_.StartQrPair(); }));
    };
    if (!qrView_) return makeStart("own-device-qr-start", "QR 로 등록");
    if (!qrView_->error.isEmpty()) {
        return MakeColumn({WithKey("own-device-qr-error", new CutText(qrView_->error, "error", 6)),
                           makeStart("own-device-qr-retry", "새 QR")});
    }
    if (qrView_->qrUrl.empty()) return new Spinner(kSpinnerSize);
    return MakeCentredPage({WithKey("own-device-qr", new QrCodeView(qrView_->qrUrl, kQrSize)),
                            WithKey("own-device-qr-status", MakeCentredText(DescribeQr(*qrView_), "text")),
                            WithKey("own-device-qr-cancel",
                                    MakeButton("닫기", "other", [this] { controller_.CancelQrPair(); }))},
                           kMaxWidth);
}

void OwnDeviceSignIn::SubmitCode() {
    controller_.RedeemPairCode(code_->text().toStdString(),
                               WhileAlive(anchor_.GetTarget(), [this](bool isTaken) {
                                   if (isTaken) code_->clear();
                               }));
}

}  // namespace rc
