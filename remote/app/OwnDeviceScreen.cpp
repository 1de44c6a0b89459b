#include "remote/app/OwnDeviceScreen.h"

#include <QProgressBar>
#include <QVBoxLayout>
#include <utility>

#include "remote/app/OwnDeviceSignIn.h"
#include "remote/app/OwnDeviceStandby.h"
#include "remote/app/Widgets.h"

namespace rc {

namespace {

using PairAnswer = IOwnDeviceController::PairAnswer;

constexpr int kMaxWidth = 460;
constexpr char kTitle[] = "내 기기 대기";
constexpr char kBackToGuest[] = "원격 지원 받기로 돌아가기";

QProgressBar* MakeEndlessProgress() {
    auto* bar = new QProgressBar;
    bar->setRange(0, 0);
    bar->setTextVisible(false);
    return bar;
}

QDialog* MakePairQuestion(const PairQuestion& question, QWidget& parent) {
    constexpr int kWidth = 380;
    constexpr int kMaxName = 40;
    auto* text = new CutText(
        QString("이 PC 를 %1(%2) 계정의 내 기기로 등록할까요? 등록하면 이 계정으로 승인 없이 이 PC 를 보고 "
                "조작할 수 있어요.")
            .arg(question.name.left(kMaxName), QString::fromStdString(question.server)),
        "text", 8);
    text->setFixedWidth(kWidth);
    return MakeDialog(&parent, kTitle, {text}, "등록", EnterMeans::Cancel);
}

}  // namespace

QWidget* MakeOwnDeviceRefusal(std::function<void()> onBackToGuest) {
    QWidget* page =
        MakeColumn({MakeText(kTitle, "title"),
                    MakeParagraph("이 PC를 내 기기로 쓰려면 로그인할 때 Xorg를 골라 주세요.", "text"),
                    MakeButton(kBackToGuest, "other", std::move(onBackToGuest))});
    return MakeScrollArea(MakeCentredPage({page}, kMaxWidth));
}

OwnDeviceScreen::OwnDeviceScreen(RemoteCore& core, IOwnDeviceController& controller,
                                 std::function<void()> onBackToGuest)
    : core_(core),
      controller_(controller),
      onBackToGuest_(std::move(onBackToGuest)),
      title_(MakeText(kTitle, "title")),
      signIn_(new OwnDeviceSignIn(controller, onBackToGuest_)),
      place_(MakeColumn({})) {
    Fill(*this, MakeScrollArea(MakeCentredPage({title_, signIn_, place_}, kMaxWidth)));
    controller_.state.Listen(this, [this] { ShowState(); });
    controller_.pairQuestion.Listen(this, [this] { ShowQuestion(); });
    ShowState();
}

OwnDeviceScreen::Page OwnDeviceScreen::ChoosePage() const {
    const OwnDeviceState& state = controller_.state.Get();
    switch (state.phase) {
        case OwnDevicePhase::Loading:
            return {View::Loading};
        case OwnDevicePhase::SignedOut:
            return {View::SignIn};
        case OwnDevicePhase::SigningIn:
            return {View::Browser};
        case OwnDevicePhase::Pairing:
            return {View::Pairing, state.message};
        case OwnDevicePhase::Elsewhere:
            return {View::Elsewhere, state.message};
        default:
            return {View::Standby};
    }
}

QWidget* OwnDeviceScreen::MakePage(const Page& page) {
    constexpr int kSpinnerSize = 48;
    switch (page.view) {
        case View::Loading:
            return MakeCentredPage({new Spinner(kSpinnerSize)}, kMaxWidth);
        case View::SignIn:
            return nullptr;  // signIn_ stays, with what has been typed
        case View::Browser:
            return MakeColumn(
                {MakeEndlessProgress(),
                 MakeParagraph(
                     "브라우저에서 SsoQZ 로그인을 마쳐 주세요. 끝나면 자동으로 이 화면으로 돌아와요.",
                     "text"),
                 WithKey("own-device-cancel-sign-in",
                         MakeButton("취소", "other", [this] { controller_.CancelSignIn(); }))});
        case View::Pairing:
            return MakeColumn(
                {MakeEndlessProgress(),
                 WithKey("own-device-pairing",
                         MakeParagraph(("메신저 코드로 이 PC 를 등록하는 중…\n" + page.message).trimmed(),
                                       "text"))});
        case View::Elsewhere:
            return MakeColumn(
                {WithKey(
                     "own-device-elsewhere",
                     MakeParagraph(page.message.isEmpty() ? "다른 창에서 이미 대기 중이에요." : page.message,
                                   "text")),
                 WithKey("own-device-claim",
                         MakeButton("다시 확인", "main", [this] { controller_.ClaimWaiting(); })),
                 MakeButton(kBackToGuest, "other", onBackToGuest_)});
        case View::Standby:
            return new OwnDeviceStandby(core_, controller_);
    }
    return nullptr;
}

void OwnDeviceScreen::ShowState() {
    const Page page = ChoosePage();
    if (page == page_) return;
    page_ = page;
    if (page.view != View::SignIn) LetGoOfKeyboard(*signIn_);
    title_->setHidden(page.view == View::Loading);
    signIn_->setHidden(page.view != View::SignIn);
    place_->setHidden(page.view == View::SignIn);
    Replace(pageView_, MakePage(page), *place_->layout());
}

// Not modal: whoever closes the window behind it doesn't want this either.
void OwnDeviceScreen::ShowQuestion() {
    if (question_) question_->deleteLater();
    const std::optional<PairQuestion>& question = controller_.pairQuestion.Get();
    if (!question) return;
    question_ = MakePairQuestion(*question, *this);
    connect(question_, &QDialog::accepted, this,
            [this] { controller_.AnswerPairQuestion(PairAnswer::Register); });
    connect(question_, &QDialog::rejected, this,
            [this] { controller_.AnswerPairQuestion(PairAnswer::Cancel); });
    question_->show();
}

}  // namespace rc
