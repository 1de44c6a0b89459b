#include "remote/app/FileCard.h"

#include <QHBoxLayout>
#include <QPushButton>

namespace rc {

namespace {

constexpr int kSteps = 1000;

}  // namespace

FileCard::FileCard(QWidget* parent)
    : QFrame(parent), title_(new QLabel), detail_(new QLabel), progress_(new QProgressBar) {
    constexpr int kHeight = 44;
    constexpr int kProgressWidth = 240;
    setFixedHeight(kHeight);
    title_->setTextFormat(Qt::PlainText);
    detail_->setTextFormat(Qt::PlainText);
    detail_->setProperty("role", "detail");
    detail_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);  // long names are cut off
    progress_->setRange(0, kSteps);
    progress_->setTextVisible(false);
    progress_->setFixedWidth(kProgressWidth);
    progress_->hide();

    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(16, 0, 12, 0);
    row->setSpacing(10);
    row->addWidget(title_);
    row->addWidget(detail_, 1);
    row->addWidget(progress_);
}

void FileCard::SetTexts(const QString& title, const QString& detail) {
    title_->setText(title);
    detail_->setText(detail);
    detail_->setToolTip(detail.toHtmlEscaped());
}

void FileCard::SetProgress(int64_t done, int64_t total) {
    const int step =
        total > 0 ? static_cast<int>(static_cast<double>(done) / static_cast<double>(total) * kSteps) : 0;
    progress_->setVisible(true);
    progress_->setValue(step);
}

void FileCard::AddButton(const QString& text, Weight weight, std::function<void()> onClick) {
    auto* button = new QPushButton(text);
    button->setProperty("role", weight == Weight::Main ? "main" : "other");
    button->setFocusPolicy(Qt::TabFocus);  // a click leaves the keyboard to the other PC
    connect(button, &QPushButton::clicked, this, [onClick = std::move(onClick)] { onClick(); });
    layout()->addWidget(button);
}

void FileCard::End(const QString& title) {
    SetTexts(title, "");
    progress_->hide();
    for (QPushButton* button : findChildren<QPushButton*>()) {
        button->hide();
        button->deleteLater();
    }
}

}  // namespace rc
