#include "remote/app/Page.h"

#include <QProgressBar>

namespace rc {

Page::Page() {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
}

void Page::ShowMessage(const Message& message) {
    constexpr int kPictureSize = 96;
    if (content_) {
        content_->hide();
        content_->deleteLater();  // one of its buttons may be calling
    }
    content_ = new QWidget;
    rows_ = new QVBoxLayout;
    rows_->setSpacing(12);
    buttons_ = new QHBoxLayout;
    buttons_->setSpacing(12);

    auto* picture = new QLabel;
    picture->setPixmap(windowIcon().pixmap(kPictureSize));
    Add(picture);
    for (const auto& [text, role] : {std::pair(message.title, "title"), {message.detail, "detail"}}) {
        auto* label = new QLabel(text);
        label->setProperty("role", role);
        label->setTextFormat(Qt::PlainText);
        label->setAlignment(Qt::AlignCenter);
        label->setWordWrap(true);
        rows_->addWidget(label);
    }

    auto* all = new QVBoxLayout(content_);
    all->setContentsMargins(32, 24, 32, 24);
    all->setSpacing(20);
    all->addStretch();
    all->addLayout(rows_);
    all->addLayout(buttons_);
    all->addStretch();
    buttons_->setAlignment(Qt::AlignCenter);
    layout()->addWidget(content_);
}

void Page::Add(QWidget* widget) {
    rows_->addWidget(widget, 0, Qt::AlignHCenter);
}

void Page::AddBusy() {
    constexpr int kWidth = 220;
    auto* busy = new QProgressBar;
    busy->setRange(0, 0);
    busy->setTextVisible(false);
    busy->setFixedWidth(kWidth);
    Add(busy);
}

QPushButton* Page::AddButton(const QString& text, const char* role, std::function<void()> onClick) {
    constexpr QSize kSmallest(110, 38);
    auto* button = new QPushButton(text);
    button->setMinimumSize(kSmallest);
    button->setProperty("role", role);
    connect(button, &QPushButton::clicked, this, [onClick = std::move(onClick)] { onClick(); });
    buttons_->addWidget(button);
    return button;
}

void Page::AddFooter(QWidget* widget) {
    auto* all = static_cast<QVBoxLayout*>(content_->layout());
    all->insertWidget(all->count() - 1, widget, 0, Qt::AlignHCenter);
}

}  // namespace rc
