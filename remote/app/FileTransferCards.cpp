#include "remote/app/FileTransferCards.h"

#include <QHBoxLayout>
#include <QProgressBar>
#include <QVBoxLayout>
#include <utility>

#include "remote/app/Widgets.h"

namespace rc {

namespace {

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
    rows->setContentsMargins(14, 10, 14, 10);
    rows->setSpacing(6);

    QHBoxLayout* title = AddRow(rows);
    title->addWidget(new IconView(ask.incoming ? "download" : "upload", kIconSize, Tone::Accent));
    title->addWidget(new CutText(ask.GetTitle(), "state"), 1);
    auto* summary = new CutText(ask.GetSummary(), "text");
    summary->setToolTip(ask.names.join("\n").toHtmlEscaped());
    rows->addWidget(summary);
    if (!ask.peer.isEmpty()) rows->addWidget(new CutText("보낸 사람: " + ask.peer, "detail"));

    QHBoxLayout* answers = AddRow(rows);
    answers->addWidget(MakeText(QString::number(ask.timeoutSeconds) + "초 후 자동 거부", "detail"), 1);
    answers->addWidget(MakeButton("거부", "other", [onAnswer] { onAnswer(false); }));
    answers->addWidget(MakeButton(ask.incoming ? "수락" : "보내기", "main", [onAnswer] { onAnswer(true); }));
}

FileProgressBar::FileProgressBar(const FileProgress& progress, std::function<void()> onCancel) {
    constexpr int kSteps = 1000;
    setObjectName("file-progress");
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(14, 4, 8, 4);
    row->setSpacing(8);
    row->addWidget(new IconView(progress.sending ? "upload" : "download", kIconSize,
                                progress.IsFinished() ? Tone::Faint : Tone::Accent));
    auto* texts = new QVBoxLayout;
    texts->setSpacing(3);
    texts->addWidget(new CutText(progress.GetLabel(), "text"));
    row->addLayout(texts, 1);
    if (progress.IsFinished()) return;

    auto* bar = new QProgressBar;
    bar->setRange(0, kSteps);
    bar->setValue(static_cast<int>(progress.GetFraction() * kSteps));
    bar->setTextVisible(false);
    bar->setProperty("role", "thin");
    texts->addWidget(bar);
    row->addWidget(MakeIconButton("close", "전송 중단", std::move(onCancel)));
}

}  // namespace rc
