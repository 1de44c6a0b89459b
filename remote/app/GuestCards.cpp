#include "remote/app/GuestCards.h"

#include <QLineEdit>
#include <utility>

#include "remote/app/Widgets.h"
#include "remote/common/Text.h"

namespace rc {

namespace {

using Kind = GuestCard::Kind;

constexpr int kIconSize = 48;

struct Look {
    const char* icon;  // none while something is under way
    Tone tone;
    const char* title;
    const char* text;  // when the card has no message
};

Look GetLook(Kind kind) {
    switch (kind) {
        case Kind::None:
            break;
        case Kind::CodeEntry:
            return {"support", Tone::Accent, "원격지원 연결", "상담원이 알려 준 접속 코드를 입력하세요."};
        case Kind::Permission:
            return {"screen-share", Tone::Accent, "화면 공유 준비",
                    "이어서 뜨는 창에서 [원격 조종 허용]을 켜고 [공유]를 눌러 주세요."};
        case Kind::Waiting:
            return {nullptr, Tone::Accent, "지원 대기 중", "상담원이 연결하면 알려 드립니다."};
        case Kind::Approval:
            return {"screen-share", Tone::Accent, "화면 공유를 허용할까요?",
                    "허용하면 상담원이 이 컴퓨터의 화면을 보고 조작할 수 있습니다.\n"
                    "지원이 끝나면 창을 닫아 연결을 끊을 수 있습니다."};
        case Kind::Sharing:
            return {"screen-share", Tone::Good, "화면 공유 중",
                    "상담원이 이 컴퓨터의 화면을 보고 조작하고 있습니다.\n"
                    "지원이 끝나면 아래 버튼으로 연결을 끊으세요."};
        case Kind::Ended:
            return {"check-circle", Tone::Good, "원격지원이 종료되었어요",
                    "화면 공유가 끝났습니다. 이 창은 닫아도 됩니다."};
        case Kind::Failed:
            return {"error", Tone::Error, "접수하지 못했어요", "잠시 후 다시 시도해 주세요."};
        case Kind::Update:
            return {"update", Tone::Accent, "새 버전이 필요해요",
                    "새 버전이 나왔어요. 새 버전을 받아 설치한 뒤 다시 실행해 주세요."};
    }
    return {};
}

QWidget* MakePicture(const Look& look) {
    if (!look.icon) return new Spinner(kIconSize);
    return new IconView(look.icon, kIconSize, look.tone);
}

QLabel* MakeNumber(const QString& number) {
    QLabel* label = MakeCentredText(GroupConnectCode(number), "number");
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    label->setWordWrap(false);
    return label;
}

bool IsWhole(const QString& code) {
    return !NormalizeConnectCode(code.toStdString()).empty();
}

// The caret stays behind the same digit, for whoever mends one in the middle.
void Group(QLineEdit& field) {
    const QString grouped = GroupConnectCode(field.text());
    if (grouped == field.text()) return;
    const QString before = GroupConnectCode(field.text().left(field.cursorPosition()));
    field.setText(grouped);
    field.setCursorPosition(static_cast<int>(before.size()));
}

// A field's own hint hides as soon as somebody can type.
void AddHint(QLineEdit& field, const QString& text) {
    QLabel* hint = MakeCentredText(text, "detail");
    hint->setAttribute(Qt::WA_TransparentForMouseEvents);
    hint->setHidden(!field.text().isEmpty());
    (new QVBoxLayout(&field))->addWidget(hint);
    QObject::connect(&field, &QLineEdit::textChanged, hint,
                     [hint](const QString& typed) { hint->setHidden(!typed.isEmpty()); });
    field.setAccessibleName(text);
}

std::vector<QWidget*> MakeCodeEntry(const QString& error, const QString& code, const GuestActions& actions) {
    constexpr int kLetterSpacing = 4;
    auto* field = new QLineEdit(code);
    field->selectAll();  // the right number takes the place of a wrong one
    field->setObjectName("connect-code");
    field->setProperty("role", "code");
    field->setAlignment(Qt::AlignCenter);
    QFont wide = field->font();
    wide.setLetterSpacing(QFont::AbsoluteSpacing, kLetterSpacing);
    field->setFont(wide);
    field->setInputMethodHints(Qt::ImhUppercaseOnly);
    AddHint(*field, "접속번호 6자리");
    QLabel* problem = MakeCentredText(error, "error");
    QPushButton* connect = MakeButton("연결하기", "main", actions.onSubmit);
    connect->setEnabled(IsWhole(code));
    QObject::connect(field, &QLineEdit::textEdited, field, [=, onEdited = actions.onEdited] {
        Group(*field);
        const QString text = field->text();
        connect->setEnabled(IsWhole(text));
        problem->setText(text.isEmpty() || IsWhole(text)
                             ? error
                             : "접속번호는 숫자 6자리예요. 입력한 값을 다시 확인해 주세요.");
        onEdited(text);
    });
    QObject::connect(field, &QLineEdit::returnPressed, connect, &QPushButton::click);
    return {field, problem, connect,
            MakeCentredText("연결을 허용하기 전까지 화면은 전송되지 않습니다.", "detail")};
}

QPushButton* MakeEnterButton(const GuestActions& actions) {
    return MakeButton("접속번호로 직접 연결", "other", actions.onEnterManually);
}

std::vector<QWidget*> MakeUpdateControls(const GuestCard& card, const GuestActions& actions) {
    using Download = GuestCard::Download;
    std::vector<QWidget*> rows;
    if (card.download == Download::Refused) {
        rows.push_back(MakeCentredText(
            "새 버전 설치를 시작하지 못했어요. 상담원에게 새 버전 설치 방법을 물어봐 주세요.", "error"));
    }
    if (card.download != Download::None) {
        QPushButton* install = MakeButton("새 버전 설치", "main", actions.onInstall);
        install->setEnabled(card.download != Download::Running);
        rows.push_back(install);
    }
    std::vector<QPushButton*> others = {MakeEnterButton(actions)};
    if (card.canReissue) others.push_back(MakeButton("다시 접수하기", "other", actions.onReissue));
    rows.push_back(MakeButtonRow(others));
    return rows;
}

std::vector<QWidget*> MakeControls(const GuestCard& card, const QString& code, const GuestActions& actions) {
    switch (card.kind) {
        case Kind::None:
            break;
        case Kind::CodeEntry:
            return MakeCodeEntry(card.message, code, actions);
        case Kind::Permission:
            return {MakeButtonRow({MakeButton("계속", "main", actions.onPermit)})};
        case Kind::Waiting:
            return {MakeButtonRow({MakeButton("취소", "other", actions.onStop)})};
        case Kind::Approval:
            return {MakeButtonRow({MakeButton("거절", "other", actions.onDecline),
                                   MakeButton("연결 허용", "main", actions.onApprove)})};
        case Kind::Sharing:
            return {MakeButtonRow({MakeButton("공유 중단", "stop", actions.onStop)})};
        case Kind::Ended:
        case Kind::Failed:
            return {MakeButtonRow(
                {MakeEnterButton(actions), MakeButton("다시 접수하기", "main", actions.onReissue)})};
        case Kind::Update:
            return MakeUpdateControls(card, actions);
    }
    return {};
}

}  // namespace

QString GroupConnectCode(const QString& text) {
    constexpr int kGroup = 3;
    const std::optional<std::string> digits = CompactConnectCode(text.toStdString());
    if (!digits) return text;
    const QString all = QString::fromStdString(*digits);
    return all.size() <= kGroup ? all : all.left(kGroup) + "-" + all.mid(kGroup);
}

QFrame* MakeGuestCard(const GuestCard& card, const QString& code, const GuestActions& actions) {
    constexpr int kMaxWidth = 400;
    constexpr int kMargin = 18;
    const Look look = GetLook(card.kind);
    std::vector<QWidget*> rows = {MakePicture(look), MakeCentredText(look.title, "title")};
    if (!card.peer.isEmpty()) {
        const bool isThere = card.kind == Kind::Sharing;
        rows.push_back(MakeCentredText(
            card.peer + (isThere ? "이 이 PC를 보고 있어요" : "이 연결하려고 해요"), "state"));
    }
    const bool hasMessage = !card.message.isEmpty() && card.kind != Kind::CodeEntry;
    QString text = hasMessage ? card.message : look.text;
    if (!card.number.isEmpty()) {
        rows.push_back(MakeNumber(card.number));
        text = "상담원에게 이 번호를 불러 주세요.\n상담원이 연결하면 허용할지 먼저 물어볼게요.";
    }
    rows.push_back(MakeCentredText(text, "text"));
    for (QWidget* control : MakeControls(card, code, actions)) rows.push_back(control);
    QFrame* frame = MakeFrame("card", {MakeCentredPage(rows, kMaxWidth)});
    frame->layout()->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    frame->setFocusProxy(frame->findChild<QLineEdit*>());
    return frame;
}

}  // namespace rc
