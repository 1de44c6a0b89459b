#include "remote/app/LaunchScreens.h"

#include <utility>

#include "remote/app/ErrorScaffold.h"
#include "remote/app/Widgets.h"

namespace rc {

namespace {

QWidget* MakeChoice(const char* key, const char* icon, const QString& title, const QString& description,
                    std::function<void()> onChosen) {
    constexpr int kIconSize = 32;
    constexpr int kChevronSize = 20;
    auto* card = new CardButton(new IconView(icon, kIconSize, Tone::Accent), title, description,
                                new IconView("chevron", kChevronSize, Tone::Faint));
    card->setObjectName(key);
    card->setCursor(Qt::PointingHandCursor);
    QObject::connect(card, &QPushButton::clicked, card, std::move(onChosen));
    return card;
}

ErrorText Describe(LaunchError error) {
    constexpr char kStartAgain[] = "메신저의 원격제어 버튼으로 다시 시작하세요.";
    const auto lines = [](const char* first, const char* second) {
        return QString("%1\n%2").arg(first, second);
    };
    switch (error) {
        case LaunchError::InvalidScheme:
            return {"link-off", "잘못된 호출", lines("지원하지 않는 주소로 실행됐습니다.", kStartAgain)};
        case LaunchError::MissingNonce:
            return {"key-off", "접속 티켓 없음",
                    lines("1회용 접속 티켓이 없거나 이미 사용됐습니다.",
                          "메신저에서 원격제어를 다시 시작하세요.")};
        case LaunchError::InvalidServer:
            return {"link-off", "잘못된 서버 주소",
                    lines("원격제어를 요청한 서버 주소를 읽을 수 없습니다.", kStartAgain)};
        case LaunchError::UntrustedServer:
            return {"shield-off", "확인되지 않은 서버",
                    lines("이 PC 의 메신저가 로그인한 적 없는 서버의 원격제어 요청이라 열지 않았습니다.",
                          "메신저로 그 서버에 로그인한 뒤 다시 시작하세요.")};
        case LaunchError::TrustUnavailable:
            return {"shield-off", "서버 확인 실패",
                    lines("요청을 안전하게 확인하지 못했어요.", "새 링크를 받아 다시 시작해 주세요.")};
    }
    return {};
}

}  // namespace

LaunchChooserScreen::LaunchChooserScreen(std::function<void()> onOwnDevice, std::function<void()> onGuest) {
    constexpr int kMaxWidth = 440;
    QWidget* guest = MakeChoice("choose-guest", "support", "원격 지원 받기",
                                "상담원에게 이 PC 화면을 보여 주고 도움을 받아요.", std::move(onGuest));
    QWidget* ownDevice =
        MakeChoice("choose-own-device", "devices", "내 기기 대기",
                   "SsoQZ 로 로그인해 두면 내 메신저(휴대폰·다른 PC)에서 승인 없이 이 PC 에 접속해요.",
                   std::move(onOwnDevice));
    Fill(*this, MakeCentredPage({MakeCentredText("QZ Remote", "headline"), guest, ownDevice}, kMaxWidth));
}

LaunchErrorScreen::LaunchErrorScreen(LaunchError error) {
    Fill(*this, MakeErrorScaffold(Describe(error)));
}

}  // namespace rc
