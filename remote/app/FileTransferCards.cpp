#include "remote/app/FileTransferCards.h"

#include <QHBoxLayout>
#include <QProgressBar>
#include <QVBoxLayout>
#include <utility>

#include "remote/app/Widgets.h"

namespace rc {

namespace {

using namespace std::chrono_literals;

constexpr int kIconSize = 20;

QHBoxLayout* AddRow(QVBoxLayout* rows) {
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    rows->addLayout(row);
    return row;
}

}  // namespace

FileAskCard::FileAskCard(const FileAsk& ask, std::function<void(bool accept)> onAnswer) {
    setObjectName("file-ask");
    setProperty("role", "card");
    auto* rows = new QVBoxLayout(this);
    rows->setContentsMargins(14, 8, 14, 8);
    rows->setSpacing(6);

    QHBoxLayout* title = AddRow(rows);
    title->addWidget(new IconView(ask.incoming ? "download" : "upload", kIconSize, Tone::Accent));
    title->addWidget(new CutText(ask.GetTitle(), "state"), 1);
    auto* summary = new CutText(ask.GetSummary(), "text", 2);
    summary->setToolTip(MakeTip(ask.names.join("\n")));
    rows->addWidget(summary);
    if (!ask.peer.isEmpty()) rows->addWidget(new CutText("보낸 사람: " + ask.peer, "detail"));

    rows->addStretch();
    QHBoxLayout* answers = AddRow(rows);
    answers->addWidget(MakeText(QString::number(ask.timeoutSeconds) + "초 후 자동 거부", "detail"), 1);
    answers->addWidget(MakeButton("거부", "other", [onAnswer] { onAnswer(false); }));
    answers->addWidget(MakeButton(ask.incoming ? "수락" : "보내기", "main", [onAnswer] { onAnswer(true); }));
}

FileAware::FileAware(FileTransferBus& bus, QWidget* content) : bus_(bus), content_(content) {
    Fill(*this, content_);
    bus_.ask.Listen(this, [this] { Refresh(); });
    Refresh();
}

// The same question stays as it is, even when it comes again: the mouse may be over it.
void FileAware::Refresh() {
    const std::optional<FileAsk>& ask = bus_.ask.Get();
    if (question_ && ask && ask->askId == askId_) return;
    QWidget* question = nullptr;
    if (ask) {
        askId_ = ask->askId;
        question = new FileAskCard(*ask, [this, id = askId_](bool accept) { bus_.Respond(id, accept); });
    }
    Replace(question_, question, *layout());
    if (question_) LetGoOfKeyboard(*content_);
    content_->setVisible(!question_);
}

FileProgressBar::FileProgressBar(FileTransferBus& bus)
    : bus_(bus),
      icon_(new IconView("upload", kIconSize, Tone::Accent)),
      label_(new CutText("", "text")),
      bar_(new QProgressBar),
      cancel_(MakeIconButton("close", "전송 중단", [this] { bus_.Cancel(); })),
      notice_([this] { Refresh(); }) {
    setObjectName("file-progress");
    bar_->setTextVisible(false);
    bar_->setProperty("role", "thin");
    auto* texts = new QVBoxLayout;
    texts->setSpacing(3);
    texts->addWidget(label_);
    texts->addWidget(bar_);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(14, 4, 8, 8);
    row->setSpacing(8);
    row->addWidget(icon_);
    row->addLayout(texts, 1);
    row->addWidget(cancel_);
    bus_.current.Listen(this, [this] {
        Refresh();
        setVisible(bus_.current.Get().has_value());
    });
    bus_.error.Listen(this, [this] {
        notice_.Stop();
        if (bus_.current.Get() && !bus_.error.Get().isEmpty()) notice_.StartOnce(5s);
        Refresh();
    });
    Refresh();
    if (!bus_.current.Get()) hide();
}

void FileProgressBar::Refresh() {
    constexpr int kSteps = 1000;
    const std::optional<FileProgress>& progress = bus_.current.Get();
    if (!progress) return;
    const bool isRunning = !progress->IsFinished();
    icon_->Show(progress->sending ? "upload" : "download", isRunning ? Tone::Accent : Tone::Faint);
    label_->setText(notice_.IsActive() ? bus_.error.Get() : progress->GetLabel());
    SetRole(label_, notice_.IsActive() ? "error" : "text");
    bar_->setRange(0, kSteps);
    bar_->setValue(static_cast<int>(progress->GetFraction() * kSteps));
    bar_->setVisible(isRunning);
    cancel_->setVisible(isRunning);
}

}  // namespace rc
