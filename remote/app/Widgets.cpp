#include "remote/app/Widgets.h"

#include <QPainter>

namespace rc {

namespace {

constexpr int kGap = 12;

QPushButton* MakePlainButton(std::function<void()> onClick) {
    auto* button = new QPushButton;
    button->setFocusPolicy(Qt::TabFocus);
    button->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    QObject::connect(button, &QPushButton::clicked, button, [onClick = std::move(onClick)] { onClick(); });
    return button;
}

}  // namespace

QLabel* MakeText(const QString& text, const char* role) {
    auto* label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    label->setProperty("role", role);
    return label;
}

QLabel* MakeCentredText(const QString& text, const char* role) {
    QLabel* label = MakeText(text, role);
    label->setAlignment(Qt::AlignCenter);
    label->setWordWrap(true);
    return label;
}

CutText::CutText(const QString& text, const char* role) : QLabel(text) {
    setTextFormat(Qt::PlainText);
    setProperty("role", role);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
}

void CutText::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setPen(palette().color(QPalette::WindowText));
    painter.drawText(rect(), static_cast<int>(Qt::AlignVCenter | Qt::AlignLeft),
                     fontMetrics().elidedText(text(), Qt::ElideRight, width()));
}

QPushButton* MakeButton(const QString& text, const char* role, std::function<void()> onClick) {
    QPushButton* button = MakePlainButton(std::move(onClick));
    button->setText(text);
    button->setProperty("role", role);
    return button;
}

QPushButton* MakeIconButton(const QString& icon, const QString& tip, std::function<void()> onClick,
                            Tone tone) {
    QPushButton* button = MakePlainButton(std::move(onClick));
    button->setIcon(MakeIcon(icon, tone));
    button->setProperty("role", "icon");
    button->setToolTip(tip);
    button->setAccessibleName(tip);
    return button;
}

QWidget* MakeCentredPage(const std::vector<QWidget*>& rows, int maxWidth) {
    auto* column = new QWidget;
    column->setMaximumWidth(maxWidth);
    auto* list = new QVBoxLayout(column);
    list->setSpacing(kGap);
    for (QWidget* row : rows) {
        const bool canGrow = row->sizePolicy().horizontalPolicy() & QSizePolicy::GrowFlag;
        list->addWidget(row, 0, canGrow ? Qt::Alignment() : Qt::AlignHCenter);
    }

    auto* page = new QWidget;
    auto* layout = new QGridLayout(page);
    layout->addWidget(column, 1, 1);
    for (const int side : {0, 2}) {
        layout->setRowStretch(side, 1);
        layout->setColumnStretch(side, 1);
    }
    layout->setColumnStretch(1, maxWidth);  // takes the room before the sides do
    return page;
}

QFrame* MakeFrame(const char* role, const std::vector<QWidget*>& rows) {
    auto* frame = new QFrame;
    frame->setProperty("role", role);
    auto* list = new QVBoxLayout(frame);
    list->setSpacing(kGap);
    for (QWidget* row : rows) list->addWidget(row);
    return frame;
}

}  // namespace rc
