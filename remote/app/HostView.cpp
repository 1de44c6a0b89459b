#include "remote/app/HostView.h"

#include <QEvent>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QVBoxLayout>
#include <QWindow>
#include <utility>

#include "remote/app/DisplaySketch.h"
#include "remote/common/Text.h"

namespace rc {

namespace {

QLabel* MakeNumber(const QString& number) {
    auto* label = new QLabel(number);
    label->setProperty("role", "number");
    label->setTextFormat(Qt::PlainText);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

}  // namespace

HostView::HostView(MethodChannel::End& core, std::string server, WindowRoom& room)
    : core_(core),
      server_(std::move(server)),
      room_(room),
      cards_(new FileCards(core)),
      state_(new QLabel),
      detail_(new QLabel),
      page_(new Page),
      card_(MakeCard()) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(page_);
    layout->addWidget(card_);
    card_->hide();
    core_.SetHandler([this](const std::string& method, const rcjson::Value& arguments, const auto& reply) {
        if (method == "onState" && !isHidden()) OnState(arguments);
        if (method == "onFileEvent" && session_.hasBegun) cards_->OnFileEvent(arguments);
        reply(MethodAnswer::Success());
    });
}

HostView::~HostView() {
    core_.SetHandler({});
}

QWidget* HostView::MakeCard() {
    constexpr int kToolbarHeight = 52;
    auto* toolbar = new QWidget;
    toolbar->setFixedHeight(kToolbarHeight);
    auto* row = new QHBoxLayout(toolbar);
    row->setContentsMargins(16, 0, 12, 0);
    row->setSpacing(10);
    auto* light = new QLabel("●");
    light->setProperty("role", "live");
    state_->setProperty("role", "state");
    state_->setTextFormat(Qt::PlainText);
    detail_->setProperty("role", "detail");
    detail_->setTextFormat(Qt::PlainText);
    detail_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    auto* change = new QPushButton("화면 바꾸기");
    auto* stop = new QPushButton("그만 보여 주기");
    stop->setProperty("role", "stop");
    row->addWidget(light);
    row->addWidget(state_);
    row->addWidget(detail_, 1);
    row->addWidget(change);
    row->addWidget(stop);
    connect(change, &QPushButton::clicked, this, [this] { displays_ ? HideDisplays() : ListDisplays(); });
    connect(stop, &QPushButton::clicked, this, [this] { Stop(); });

    auto* card = new QFrame;
    card->setObjectName("card");
    auto* rows = new QVBoxLayout(card);
    rows->setContentsMargins({});
    rows->setSpacing(0);
    rows->addWidget(toolbar);
    rows->addWidget(cards_);
    return card;
}

// ---- Beginning and ending

void HostView::StartByLink() {
    Begin("start", {{"holdForSource", true}, {"allowSelfSigned", false}});
    session_.mustChoose = true;
    ListDisplays();
}

void HostView::AskForNumber() {
    Begin("startGuestIssue", {});
    session_.asksForNumber = true;
}

void HostView::StartWithNumber(const std::string& number) {
    Begin("startGuest", {{"code", number}});
}

void HostView::Begin(const std::string& method, rcjson::Object arguments) {
    Forget();
    ShowWaiting();
    arguments["beBaseUrl"] = server_;
    Ask(method, std::move(arguments), [this](const MethodAnswer& answer) {
        if (!answer.IsValue()) OnEnd(DescribeHostError(answer.message, Seen::No));
    });
}

void HostView::Forget() {
    session_ = {.number = session_.number + 1};
    cards_->Clear();
    HideDisplays();
}

void HostView::Ask(const std::string& method, rcjson::Value arguments, MethodChannel::Reply onAnswer) {
    core_.Invoke(method, std::move(arguments),
                 [this, number = session_.number, onAnswer = std::move(onAnswer)](MethodAnswer answer) {
                     if (number == session_.number && !isHidden()) onAnswer(std::move(answer));
                 });
}

void HostView::Stop() {
    session_.hasBegun = true;  // whatever ends now, nothing runs any more
    core_.Invoke("stop");
    detail_->setText("끝내고 있어요");
}

void HostView::OnState(const rcjson::Value& report) {
    const std::string state = report.GetString("state");
    const std::string detail = report.GetString("detail");
    if (state == "starting") session_.hasBegun = true;
    if (report.GetBool("updateAvailable")) return ShowUpdate(report);
    if (state == "error") return OnEnd(DescribeHostError(detail, session_.isShown ? Seen::Yes : Seen::No));
    if (state == "notice") return detail_->setText(QString::fromStdString(detail));
    // The same question comes again and again. It isn't to change under the mouse.
    if (!session_.hasBegun || std::exchange(session_.report, report) == report) return;

    if (state == "ended") {
        const bool isCancelled = detail == "localEnded" && !session_.isShown;
        return OnEnd(isCancelled ? DescribeHelp() : DescribeHostEnd(detail));
    }
    if (state == "awaitingApproval") return ShowQuestion(report.GetString("peer"));
    if (state == "connected") {
        ShowCard(report.GetString("peer"));
        session_.isShown = true;
        return detail_->setText(QString::fromStdString(detail));
    }
    if (session_.isShown) return detail_->setText("연결이 끊겨서 다시 잇고 있어요");
    const QString number = FindNumber(detail);
    if (session_.asksForNumber && !number.isEmpty()) session_.connectNumber = number;
    if (!session_.mustChoose) ShowWaiting();
}

void HostView::OnEnd(const Message& why) {
    Forget();
    ShowStart(why);
}

// ---- Pages

void HostView::ShowStart(const Message& message) {
    ShowPage(message);
    page_->AddButton("접속번호 받기", "main", [this] { AskForNumber(); });
    QWidget* field = MakeNumberField();
    page_->AddFooter(field);
    field->setFocus();
}

QWidget* HostView::MakeNumberField() {
    auto* number = new QLineEdit;
    number->setPlaceholderText("상대방이 불러 준 번호");
    auto* start = new QPushButton("연결");
    start->setEnabled(false);
    connect(number, &QLineEdit::textChanged, start, [=](const QString& text) {
        start->setEnabled(!NormalizeConnectCode(text.toStdString()).empty());
    });
    connect(number, &QLineEdit::returnPressed, start, &QPushButton::click);
    connect(start, &QPushButton::clicked, this, [=, this] { StartWithNumber(number->text().toStdString()); });

    auto* field = new QWidget;
    auto* row = new QHBoxLayout(field);
    row->setContentsMargins({});
    row->addWidget(number);
    row->addWidget(start);
    field->setFocusProxy(number);
    return field;
}

void HostView::ShowWaiting() {
    if (session_.connectNumber.isEmpty()) {
        ShowPage({"상대방과 연결하고 있어요", "연결되면 화면 구석에 작은 창으로 알려 드릴게요."});
        page_->AddBusy();
    } else {
        ShowPage({"이 번호를 불러 주세요", "상대방이 번호를 입력하면, 이 PC를 보여 줄지 먼저 물어볼게요."});
        page_->Add(MakeNumber(session_.connectNumber));
    }
    page_->AddButton("취소", "other", [this] { Stop(); });
}

void HostView::ShowQuestion(const std::string& peer) {
    session_.connectNumber.clear();
    ShowPage(DescribeQuestion(peer), WindowRoom::Kind::Question);
    page_->AddButton("거절", "other", [this] {
        session_.hasBegun = true;
        core_.Invoke("declineGuest");
    });
    page_->AddButton("허용", "main", [this] {
        core_.Invoke("approveGuest");
        session_.mustChoose ? ListDisplays() : ShowWaiting();
    });
}

void HostView::ShowUpdate(const rcjson::Value& report) {
    Forget();
    ShowPage({"새 버전이 필요해요", QString::fromStdString(report.GetString("detail"))});
    page_->AddButton("처음으로", "other", [this] { ShowStart(); });
    // A notice tells how it goes after the click.
    if (!report.GetBool("updateDownload") || report.GetString("state") == "notice") return;
    page_->AddButton("새 버전 설치", "main", [this] {
        Ask("openGuestUpdate", {}, [this](const MethodAnswer& answer) {
            if (answer.value.AsBool()) return;
            ShowStart({"새 버전을 설치하지 못했어요", "도와줄 사람에게 설치 방법을 물어봐 주세요."});
        });
    });
}

void HostView::ShowPage(const Message& message, WindowRoom::Kind kind) {
    card_->hide();
    page_->ShowMessage(message);
    page_->show();
    room_.Take(kind);
}

void HostView::ShowCard(const std::string& peer) {
    state_->setText(GetSubject(peer) + "이 PC를 보고 있어요");
    page_->hide();
    card_->show();
    room_.Take(WindowRoom::Kind::Card);
    core_.Invoke("keepCardOffSharedWindow");
}

// ---- What is shown

void HostView::ListDisplays() {
    Ask("listShareSources", {}, [this](const MethodAnswer& answer) { ShowDisplays(answer.value); });
}

void HostView::ShowDisplays(const rcjson::Value& sources) {
    HideDisplays();
    auto* sketch = new DisplaySketch(sources, session_.display, [this](int64_t id) { ChooseDisplay(id); });
    if (session_.mustChoose) {
        ShowPage({"어느 화면을 보여 줄까요?", "고른 화면만 상대방에게 보여요. 나중에 바꿀 수 있어요."});
        page_->Add(sketch);
        page_->AddButton("취소", "other", [this] { Stop(); });
    } else {
        displays_ = sketch;
        card_->layout()->addWidget(sketch);
        card_->layout()->setAlignment(sketch, Qt::AlignHCenter);
    }
}

void HostView::HideDisplays() {
    if (QWidget* displays = std::exchange(displays_, nullptr)) {
        displays->hide();
        displays->deleteLater();  // one of its buttons may be calling
    }
}

void HostView::ChooseDisplay(int64_t id) {
    Ask("selectShareSource", rcjson::Object{{"kind", "display"}, {"id", id}},
        [this, id](const MethodAnswer& answer) {
            if (!answer.IsValue()) return ListDisplays();  // it has gone
            session_.display = id;
            HideDisplays();
            if (std::exchange(session_.mustChoose, false) && !session_.isShown) ShowWaiting();
        });
}

// ---- The card

bool HostView::event(QEvent* event) {
    const bool isHandled = QWidget::event(event);
    if (event->type() == QEvent::LayoutRequest) room_.SetCardHeight(card_->sizeHint().height());
    return isHandled;
}

void HostView::mousePressEvent(QMouseEvent*) {
    if (room_.IsCard()) window()->windowHandle()->startSystemMove();
}

}  // namespace rc
