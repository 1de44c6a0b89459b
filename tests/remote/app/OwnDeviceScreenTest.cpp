#include "remote/app/OwnDeviceScreen.h"

#include <QDateTime>
#include <QDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <set>

#include "tests/remote/app/FakeOwnDeviceController.h"
#include "tests/remote/app/ScreenTest.h"

namespace {

using rc::OwnDevicePhase;
using Calls = std::vector<std::string>;

class OwnDeviceScreenTest : public ScreenTest {
protected:
    OwnDeviceScreenTest() {
        Show(new rc::OwnDeviceScreen(core_, device_, [this] { ++guests_; }), kGuestWindow);
    }

    QDialog* FindDialog() const { return stage_.findChild<QDialog*>(); }

    // Else something is cut off.
    bool FitsEachPart() const {
        QCoreApplication::processEvents();
        return std::ranges::all_of(stage_.findChildren<QWidget*>(), [](const QWidget* part) {
            return !part->isVisible() || part->parentWidget()->rect().contains(part->geometry());
        });
    }

    // What Tab leads to, one after the other.
    QStringList GetTabStops() const {
        QStringList stops;
        const QWidget* widget = &stage_;
        while ((widget = widget->nextInFocusChain()) != &stage_) {
            if (!widget->isVisible() || !(widget->focusPolicy() & Qt::TabFocus)) continue;
            const auto* button = qobject_cast<const QAbstractButton*>(widget);
            stops << (button && !button->text().isEmpty() ? button->text() : widget->accessibleName());
        }
        return stops;
    }

    FakeOwnDeviceController device_;
    int guests_ = 0;
};

}  // namespace

TEST_F(OwnDeviceScreenTest, TellsEachPhase) {
    device_.autoStart.Set({.supported = true, .enabled = true});
    const QString server = "https://remote.example:443", user = "이두리";
    const std::tuple<const char*, rc::OwnDeviceState, QString> phases[] = {
        {"signed-out",
         {.phase = OwnDevicePhase::SignedOut, .message = "코드가 만료됐어요."},
         "코드가 만료됐어요."},
        {"signing-in", {.phase = OwnDevicePhase::SigningIn, .message = server}, "로그인을 마쳐 주세요."},
        {"pairing", {.phase = OwnDevicePhase::Pairing, .message = server}, "등록하는 중…\n" + server},
        {"registering", {.phase = OwnDevicePhase::Registering, .account = user}, "기기 등록 중…"},
        {"waiting", {.phase = OwnDevicePhase::Waiting, .account = user}, user + " 계정 · " + server},
        {"elsewhere", {.phase = OwnDevicePhase::Elsewhere}, "다른 창에서 이미 대기 중이에요."},
        {"removed", {.phase = OwnDevicePhase::Removed, .account = user}, "메신저에서 이 기기를 지웠어요"},
        {"error",
         {.phase = OwnDevicePhase::Error,
          .message = "서버 응답 503 — 30초 뒤 다시 시도해요.",
          .account = user},
         "30초 뒤"},
        {"loading", {}, ""}};
    for (const auto& [name, state, text] : phases) {
        device_.state.Set(state);
        EXPECT_TRUE(Shows(text) || text.isEmpty()) << name;
        EXPECT_EQ(Shows("내 기기 대기"), !text.isEmpty()) << name;
        EXPECT_TRUE(FitsEachPart()) << name;
        SavePicture(stage_, QString("own-device-") + name);
    }
}

TEST_F(OwnDeviceScreenTest, SaysWhyTheBrowserHasntSignedIn) {
    device_.state.Set(
        {.phase = OwnDevicePhase::SignedOut, .message = "다른 말", .ssoError = rc::SsoLoginError::Forbidden});
    EXPECT_TRUE(Shows("이 계정은 내 기기 원격을 쓸 수 없어요"));
    EXPECT_FALSE(Shows("다른 말"));
}

TEST_F(OwnDeviceScreenTest, HasRoomForItsButtonsWhateverComesFromOutside) {
    device_.state.Set({.phase = OwnDevicePhase::SignedOut, .message = QString(300, 'x')});
    QCoreApplication::processEvents();
    const QAbstractButton* button = FindButton("own-device-qr-start");
    EXPECT_EQ(button->height(), button->sizeHint().height());
}

TEST_F(OwnDeviceScreenTest, KeepsATypedCodeUntilItHasServed) {
    device_.state.Set({.phase = OwnDevicePhase::SignedOut});
    auto* field = stage_.findChild<QLineEdit*>("own-device-pair-code");
    field->setText("abcd 1234 ");
    device_.takesCodes = false;
    Q_EMIT field->returnPressed();
    device_.state.Set({.phase = OwnDevicePhase::Pairing});
    device_.state.Set({.phase = OwnDevicePhase::SignedOut, .message = "코드가 만료됐어요."});
    EXPECT_EQ(field->text(), "abcd 1234 ");

    device_.takesCodes = true;
    Click("own-device-pair-submit");
    EXPECT_EQ(field->text(), "");
    EXPECT_EQ(device_.calls, Calls(2, "redeemPairCode abcd 1234 "));
}

TEST_F(OwnDeviceScreenTest, ShowsTheCodeForThePhone) {
    device_.state.Set({.phase = OwnDevicePhase::SignedOut});
    Click("own-device-qr-start");
    device_.qrView.Set(rc::QrPairView());
    SavePicture(stage_, "own-device-qr-asked");
    const int64_t nineOhFive = QDateTime({2027, 1, 4}, {9, 5}).toMSecsSinceEpoch();
    rc::QrPairView view = {.qrUrl = "https://remote.example/qr?s=1", .expiresAtMs = nineOhFive};
    device_.qrView.Set(view);
    EXPECT_TRUE(Shows("09:05 까지 쓸 수 있어요."));
    SavePicture(stage_, "own-device-qr");
    view.scanned = true;
    device_.qrView.Set(view);
    EXPECT_TRUE(Shows("승인을 기다리는 중…"));
    view.error = "폰에서 거절했어요.";
    device_.qrView.Set(view);
    EXPECT_TRUE(Shows(view.error));
    EXPECT_FALSE(stage_.findChild<QWidget*>("own-device-qr")->isVisible());
    SavePicture(stage_, "own-device-qr-error");
}

TEST_F(OwnDeviceScreenTest, LeadsTheKeyboardFromTopToBottomWheneverItsPartsCame) {
    device_.autoStart.Set({.supported = true});
    device_.state.Set({.phase = OwnDevicePhase::Waiting});
    EXPECT_EQ(GetTabStops(), QStringList({"이름 바꾸기", "로그인 시 자동 시작", "로그아웃"}));
    device_.state.Set({.phase = OwnDevicePhase::SignedOut});
    device_.qrView.Set(rc::QrPairView{.qrUrl = "https://remote.example/qr"});
    EXPECT_EQ(GetTabStops(),
              QStringList({"SsoQZ 로그인", "닫기", "코드 8자리", "등록", "원격 지원 받기로 돌아가기"}));
}

TEST_F(OwnDeviceScreenTest, BeginsTheTextsOfItsCardsOneBelowTheOther) {
    runner_.answers["hostPermissionStatus"] =
        rc::MethodAnswer::Success(rcjson::Object{{"screenRecording", false}, {"accessibility", true}});
    device_.autoStart.Set({.supported = true});
    device_.state.Set({.phase = OwnDevicePhase::Waiting});
    EXPECT_TRUE(WaitUntil([&] { return Shows("권한이 필요해요"); }));
    QCoreApplication::processEvents();
    std::set<int> edges;
    for (const char* card : {"own-device-permission", "own-device-auto-start"})
        edges.insert(stage_.findChild<QWidget*>(card)->findChild<QLabel*>()->mapTo(&stage_, QPoint()).x());
    edges.insert(stage_.findChild<QWidget*>("own-device-name")->mapTo(&stage_, QPoint()).x());
    EXPECT_EQ(edges.size(), 1);
}

TEST_F(OwnDeviceScreenTest, OffersWhatFitsThePhase) {
    device_.state.Set({.phase = OwnDevicePhase::Waiting});
    EXPECT_FALSE(FindButton("own-device-retry"));
    EXPECT_FALSE(FindButton("own-device-auto-start")) << "this desktop can't";
    device_.state.Set({.phase = OwnDevicePhase::Removed});
    Click("다시 대기 켜기");
    device_.state.Set({.phase = OwnDevicePhase::Error});
    Click("지금 다시 시도");
    device_.state.Set({.phase = OwnDevicePhase::Elsewhere});
    Click("own-device-claim");
    Click("원격 지원 받기로 돌아가기");
    EXPECT_EQ(device_.calls, (Calls{"retryNow", "retryNow", "claimWaiting"}));
    EXPECT_EQ(guests_, 1);
}

TEST_F(OwnDeviceScreenTest, SetsTheNameAndTheStartWithTheSession) {
    device_.state.Set({.phase = OwnDevicePhase::Waiting});
    device_.autoStart.Set({.supported = true});
    FindButton("own-device-auto-start")->toggle();
    EXPECT_TRUE(FindButton("own-device-auto-start")->isChecked());

    Click("이름 바꾸기");
    SavePicture(*FindDialog(), "own-device-name");
    FindDialog()->reject();
    EXPECT_TRUE(WaitUntil([&] { return !FindDialog(); }));
    Click("이름 바꾸기");
    stage_.findChild<QLineEdit*>("own-device-name-field")->clear();
    FindDialog()->accept();
    EXPECT_EQ(device_.calls, (Calls{"setAutoStart", "rename "}));
}

TEST_F(OwnDeviceScreenTest, AsksForWhatTheDesktopDoesntAllow) {
    runner_.answers["hostPermissionStatus"] =
        rc::MethodAnswer::Success(rcjson::Object{{"screenRecording", false}, {"accessibility", false}});
    device_.state.Set({.phase = OwnDevicePhase::Waiting});
    EXPECT_TRUE(WaitUntil([&] { return Shows("화면 기록·손쉬운 사용 권한을 허용해야"); }));
    SavePicture(stage_, "own-device-permission");
    Click("손쉬운 사용 설정");
    EXPECT_EQ(runner_.WaitForCall("openPrivacySettings").GetString("pane"), "accessibility");
}

TEST_F(OwnDeviceScreenTest, AsksBeforeSomebodyElsesLoginOpensThisPc) {
    device_.state.Set({.phase = OwnDevicePhase::Pairing});
    const rc::PairQuestion question = {.name = "<b>이두리</b>", .server = "https://remote.example:443"};
    for (const auto& [button, call] : {std::pair("취소", "cancel"), {"등록", "register"}}) {
        device_.pairQuestion.Set(question);
        EXPECT_TRUE(Shows("이 PC 를 <b>이두리</b>(https://remote.example:443) 계정의 내 기기로 등록할까요?"));
        SavePicture(*FindDialog(), "own-device-question");
        Click(button);
        EXPECT_EQ(device_.calls.back(), call);
        EXPECT_TRUE(WaitUntil([&] { return !FindDialog(); }));
    }
    device_.pairQuestion.Set(question);
    QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
    QCoreApplication::sendEvent(FindDialog(), &enter);
    EXPECT_EQ(device_.calls.back(), "cancel") << "somebody was typing";
}
