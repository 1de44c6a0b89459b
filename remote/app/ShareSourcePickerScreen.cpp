#include "remote/app/ShareSourcePickerScreen.h"

#include <QStackedWidget>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "platform/DesktopPortal.h"
#include "remote/app/FileTransferCards.h"
#include "remote/app/SourceCard.h"
#include "remote/app/Widgets.h"

namespace rc {

namespace {

constexpr int kGap = 12;
constexpr int kIconSize = 20;

// Cards in rows, all of one size.
class CardGrid : public QWidget {
public:
    explicit CardGrid(ShareSourcePickerController& controller) : controller_(controller) {}

    // Cards that were there already stay: a mouse button may be down on one.
    void Show(const std::vector<ShareSource>& sources, int columns) {
        std::vector<SourceCard*> former = std::exchange(cards_, {});
        for (const ShareSource& source : sources) {
            const auto isOfIt = [&](SourceCard* card) { return card->GetSource().IsSame(source); };
            const auto known = std::ranges::find_if(former, isOfIt);
            SourceCard* card = known != former.end() ? *known : MakeCard();
            card->setObjectName("picker-" + source.GetKey().replace(':', '-'));
            card->Show(source, GetCheck(source));
            cards_.push_back(card);
        }
        std::erase_if(former, [this](SourceCard* card) { return std::ranges::count(cards_, card) > 0; });
        for (SourceCard* card : former) {
            LetGoOfKeyboard(*card);
            card->hide();
            card->deleteLater();
        }
        columns_ = columns;
        Arrange();
    }

protected:
    void resizeEvent(QResizeEvent*) override { Arrange(); }

private:
    SourceCard* MakeCard() {
        auto* card = new SourceCard;
        card->setParent(this);
        connect(card, &SourceCard::toggled, this, [this, card] { controller_.Toggle(card->GetSource()); });
        card->show();
        return card;
    }

    SourceCard::Check GetCheck(const ShareSource& source) const {
        if (!controller_.IsChecked(source)) return SourceCard::Check::Off;
        const std::vector<ShareSource> checked = controller_.GetChecked();
        const bool isFirst = checked.size() > 1 && checked.front().GetKey() == source.GetKey();
        return isFirst ? SourceCard::Check::First : SourceCard::Check::On;
    }

    void Arrange() {
        const int cardWidth = (width() - (columns_ - 1) * kGap) / columns_;
        int bottom = 0;
        for (size_t i = 0; i < cards_.size(); ++i) {
            const int row = static_cast<int>(i) / columns_, column = static_cast<int>(i) % columns_;
            const int cardHeight = cards_[i]->heightForWidth(cardWidth);
            cards_[i]->setGeometry(column * (cardWidth + kGap), row * (cardHeight + kGap), cardWidth,
                                   cardHeight);
            bottom = cards_[i]->geometry().bottom() + 1;
        }
        setFixedHeight(bottom);
    }

    ShareSourcePickerController& controller_;
    std::vector<SourceCard*> cards_;
    int columns_ = 1;
};

}  // namespace

class PickerNotice : public QFrame {
public:
    PickerNotice(const char* key, const char* role, Tone tone) : text_(MakeParagraph("", "text")) {
        setObjectName(key);
        setProperty("role", role);
        auto* row = new QHBoxLayout(this);
        row->addWidget(new IconView("info", kIconSize, tone));
        row->addWidget(text_, 1);
        hide();
    }

    void Show(const QString& text) {
        text_->setText(text);
        setHidden(text.isEmpty());
    }

private:
    QLabel* text_;
};

class SourceSection : public QWidget {
public:
    SourceSection(ShareSourcePickerController& controller, const char* icon, const char* title)
        : count_(MakeText("", "detail")), grid_(new CardGrid(controller)) {
        auto* heading = new QHBoxLayout;
        heading->addWidget(new IconView(icon, kIconSize, Tone::Text));
        heading->addWidget(MakeText(title, "state"));
        heading->addWidget(count_, 1);
        auto* rows = new QVBoxLayout(this);
        rows->setContentsMargins({});
        rows->addLayout(heading);
        rows->addWidget(grid_);
    }

    void Show(const std::vector<ShareSource>& sources, int columns) {
        count_->setText(QString::number(sources.size()));
        grid_->Show(sources, columns);
    }

private:
    QLabel* count_;
    CardGrid* grid_;
};

ShareSourcePickerScreen::ShareSourcePickerScreen(RemoteCore& core, ShareSourceChannel& sources, Round round,
                                                 Actions actions)
    : controller_(sources, round == Round::Change ? sources.selection.approved : std::vector<ShareSource>(),
                  std::move(actions)),
      hint_(MakeParagraph("", "detail")),
      error_(new PickerNotice("picker-error", "error notice", Tone::Error)),
      notice_(new PickerNotice("picker-notice", "notice", Tone::Accent)) {
    auto* rows = new QVBoxLayout(this);
    rows->setContentsMargins(24, 20, 24, 20);
    rows->setSpacing(kGap);
    // A question about files can't wait, and stays away from the buttons below.
    rows->addWidget(new FileAware(
        core.fileBus, MakeText(round == Round::Change ? "공유 대상 변경" : "공유할 대상 선택", "title")));
    rows->addWidget(hint_);
    rows->addWidget(error_);
    rows->addWidget(notice_);
    AddSources(*rows);
    AddFooter(*rows, round);

    connect(&controller_, &ShareSourcePickerController::Changed, this, [this] { Refresh(); });
    const auto followCall = [this, &core] { controller_.SetSingleSelect(core.callShare.Get()); };
    core.callShare.Listen(this, followCall);
    followCall();
    controller_.Refresh();

    constexpr std::chrono::seconds kRefreshInterval(2);
    connect(&refreshTimer_, &QTimer::timeout, this, [this] { controller_.RefreshSilently(); });
    refreshTimer_.start(kRefreshInterval);
}

void ShareSourcePickerScreen::AddSources(QBoxLayout& rows) {
    constexpr int kSpinnerSize = 36;
    constexpr int kMaxWidth = 200;
    waiting_ = MakeCentredPage({new Spinner(kSpinnerSize)}, kMaxWidth);
    QPushButton* retry = MakeButton("다시 시도", "other", [this] { controller_.Refresh(); });
    retry->setIcon(MakeIcon("refresh"));
    retry_ = MakeCentredPage({retry}, kMaxWidth);

    screens_ = new SourceSection(controller_, "monitor", "화면");
    windows_ = new SourceSection(controller_, "window", "창");
    auto* sections = new QWidget;
    auto* list = new QVBoxLayout(sections);
    list->setContentsMargins({});
    list->setSpacing(2 * kGap);
    list->addWidget(screens_);
    list->addWidget(windows_);
    list->addStretch();
    list_ = MakeScrollArea(sections);

    area_ = new QStackedWidget;
    for (QWidget* page : {waiting_, retry_, list_}) area_->addWidget(page);
    rows.addWidget(area_, 1);
}

void ShareSourcePickerScreen::AddFooter(QBoxLayout& rows, Round round) {
    auto* keepAwake =
        new Switch("공유 중 화면 잠금·절전 막기",
                   "자리를 비워도 화면이 꺼지거나 잠기지 않아요. 공유가 끝나면 원래대로 돌아와요.",
                   new IconView("awake", kIconSize, Tone::Text));
    keepAwake->setObjectName("picker-keep-awake");
    keepAwake->setChecked(controller_.IsKeptAwake());
    connect(keepAwake, &QPushButton::toggled, this, [this](bool isOn) { controller_.SetKeepAwake(isOn); });
    rows.addWidget(keepAwake);
    if (UsesPortal()) keepAwake->hide();  // a locked screen would end the session, so it never comes to that

    selection_ = new CutText("", "state");
    cancel_ = MakeButton("취소", "other", [this] { controller_.Cancel(); });
    cancel_->setObjectName("picker-cancel");
    start_ = MakeButton(round == Round::Change ? "이 대상으로 변경" : "공유 시작", "main",
                        [this] { controller_.Confirm(); });
    start_->setObjectName("picker-start");
    auto* row = new QHBoxLayout;
    row->addWidget(selection_, 1);
    row->addWidget(cancel_);
    row->addWidget(start_);
    rows.addLayout(row);
}

void ShareSourcePickerScreen::Refresh() {
    hint_->setText(controller_.IsSingleSelect() ? "고른 화면 하나가 상대에게 보입니다. 공유 중에 바꾸려면 "
                                                  "[대상 변경]으로 다시 고르세요."
                                                : "선택한 대상만 상대에게 보입니다. 여러 개를 고르면 상대가 "
                                                  "공유 중에 그 안에서 바꿀 수 있어요.");
    const QString& error = controller_.GetNotice();
    error_->Show(error);
    notice_->Show(error.isEmpty() ? controller_.GetWindowNotice() : "");
    RefreshSources();
    selection_->setText(DescribeSelection());
    cancel_->setEnabled(!controller_.IsBusy());
    start_->setEnabled(!controller_.IsBusy() && controller_.GetSelected());
}

void ShareSourcePickerScreen::RefreshSources() {
    const ShareSourceList& list = controller_.GetList();
    const SharePickerPhase phase = controller_.GetPhase();
    if (phase == SharePickerPhase::Failed) return area_->setCurrentWidget(retry_);
    if (phase == SharePickerPhase::Loading && list.displays.empty()) return area_->setCurrentWidget(waiting_);
    std::vector<ShareSource> screens = list.displays;
    if (list.allDisplays) screens.insert(screens.begin(), *list.allDisplays);
    screens_->Show(screens, screens.size() > 2 ? 3 : 2);
    windows_->Show(list.windows, 3);
    windows_->setHidden(list.windows.empty());
    area_->setCurrentWidget(list_);
}

QString ShareSourcePickerScreen::DescribeSelection() const {
    const std::vector<ShareSource> checked = controller_.GetChecked();
    if (checked.empty()) return "선택한 대상이 없어요";
    if (controller_.IsSingleSelect()) return checked.front().GetChoiceLabel() + " 공유";
    return QString::number(checked.size()) + "개 선택됨";
}

}  // namespace rc
