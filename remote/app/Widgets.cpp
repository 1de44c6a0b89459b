#include "remote/app/Widgets.h"

#include <QApplication>
#include <QPainter>
#include <QScrollArea>
#include <QStyle>
#include <QTextLayout>
#include <algorithm>
#include <utility>

namespace rc {

namespace {

constexpr int kGap = 12;

// Some words are longer than a line: addresses, paths.
QTextOption MakeWrapping() {
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    return option;
}

// Of a Switch: it shows whether its button is checked.
class Knob : public QWidget {
public:
    Knob() { setFixedSize(38, 22); }

protected:
    void paintEvent(QPaintEvent*) override {
        const bool isOn = static_cast<QAbstractButton*>(parentWidget())->isChecked();
        const QRectF track = QRectF(rect()).adjusted(1, 1, -1, -1);
        const double radius = track.height() / 2;
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setOpacity(isEnabled() ? 1 : 0.5);
        painter.setPen(Qt::NoPen);
        painter.setBrush(GetColour(isOn ? Tone::Accent : Tone::Faint));
        painter.drawRoundedRect(track, radius, radius);
        painter.setBrush(GetColour(Tone::OnAccent));
        painter.drawEllipse({isOn ? track.right() - radius : track.left() + radius, track.center().y()},
                            radius - 3, radius - 3);
    }
};

QPushButton* MakePlainButton(std::function<void()> onClick) {
    auto* button = new SingleClickButton;
    button->setFocusPolicy(Qt::TabFocus);
    button->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    QObject::connect(button, &QPushButton::clicked, button, [onClick = std::move(onClick)] { onClick(); });
    return button;
}

// Tab follows the order in which widgets were made: what has just come would be its last stop.
void MoveTabStops(QWidget& widget) {
    QWidget* before = widget.parentWidget();
    const Qt::FocusPolicy policy = before->focusPolicy();
    before->setFocusPolicy(Qt::TabFocus);  // Qt puts nothing behind what is no stop itself
    QWidget* next = &widget;
    do {
        QWidget* part = std::exchange(next, next->nextInFocusChain());
        if (!(part->focusPolicy() & Qt::TabFocus)) continue;
        QWidget::setTabOrder(before, part);
        before = part;
    } while (widget.isAncestorOf(next));
    widget.parentWidget()->setFocusPolicy(policy);
}

}  // namespace

QLabel* MakeText(const QString& text, const char* role) {
    auto* label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    label->setProperty("role", role);
    return label;
}

QLabel* MakeParagraph(const QString& text, const char* role) {
    QLabel* label = MakeText(text, role);
    label->setWordWrap(true);
    return label;
}

QLabel* MakeCentredText(const QString& text, const char* role) {
    QLabel* label = MakeParagraph(text, role);
    label->setAlignment(Qt::AlignCenter);
    return label;
}

QString MakeTip(const QString& text) {
    return "<div style='white-space: pre-wrap'>" + text.toHtmlEscaped() + "</div>";
}

void SetRole(QWidget* widget, const char* role) {
    if (widget->property("role") == role) return;
    widget->setProperty("role", role);
    widget->style()->polish(widget);
    for (QWidget* part : widget->findChildren<QWidget*>()) part->style()->polish(part);
}

CutText::CutText(const QString& text, const char* role, int maxLines) : QLabel(text), maxLines_(maxLines) {
    setTextFormat(Qt::PlainText);
    setProperty("role", role);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    setWordWrap(maxLines > 1);  // the layout then asks for the height
}

QSize CutText::sizeHint() const {
    ensurePolished();
    return fontMetrics().size(Qt::TextSingleLine, text());
}

QSize CutText::minimumSizeHint() const {
    return {0, sizeHint().height()};
}

// Lines are higher where a letter comes from another font.
int CutText::heightForWidth(int width) const {
    return fontMetrics().size(0, Cut(width).join('\n')).height();
}

QStringList CutText::Cut(int width) const {
    const QString all = QString(text()).replace('\n', QChar::LineSeparator);
    QTextLayout layout(all, font());
    layout.setTextOption(MakeWrapping());
    QStringList lines;
    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(width);
        if (lines.size() == maxLines_ - 1) {
            const QString rest = all.mid(line.textStart()).replace(QChar::LineSeparator, ' ');
            return lines << fontMetrics().elidedText(rest, Qt::ElideRight, width);
        }
        lines << all.mid(line.textStart(), line.textLength()).remove(QChar::LineSeparator);
    }
    return lines;
}

void CutText::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setPen(palette().color(QPalette::WindowText));
    painter.drawText(rect(), static_cast<int>(Qt::AlignVCenter | Qt::AlignLeft), Cut(width()).join('\n'));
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
    constexpr int kIconSize = 20;
    button->setIcon(MakeIcon(icon, tone));
    button->setIconSize({kIconSize, kIconSize});
    button->setProperty("role", "icon");
    button->setToolTip(tip);
    button->setAccessibleName(tip);
    return button;
}

QWidget* MakeButtonRow(const std::vector<QPushButton*>& buttons) {
    constexpr int kButtonGap = 8;
    auto* all = new QWidget;
    all->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    auto* row = new QHBoxLayout(all);
    row->setContentsMargins(0, kButtonGap, 0, 0);
    row->setSpacing(kButtonGap);
    for (QPushButton* button : buttons) row->addWidget(button);
    return all;
}

CardButton::CardButton(QWidget* before, const QString& title, const QString& description, QWidget* behind) {
    setProperty("role", "choice");
    setAccessibleName(title);
    setAccessibleDescription(description);
    setFocusPolicy(Qt::TabFocus);
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Minimum);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(4);
    texts->addWidget(MakeText(title, "state"));
    texts->addWidget(MakeParagraph(description, "detail"));
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(18, 14, 14, 14);
    row->setSpacing(16);
    if (before) row->addWidget(before);
    row->addLayout(texts, 1);
    row->addWidget(behind);
    for (QWidget* part : findChildren<QWidget*>()) part->setAttribute(Qt::WA_TransparentForMouseEvents);
}

Spinner::Spinner(int size) {
    constexpr int kStepMs = 40;
    setFixedSize(size, size);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    startTimer(kStepMs);
}

void Spinner::timerEvent(QTimerEvent*) {
    constexpr int kStep = 12;
    angle_ = (angle_ + kStep) % 360;
    update();
}

void Spinner::paintEvent(QPaintEvent*) {
    constexpr int kUnit = 16;  // of an angle, in a degree
    constexpr int kLength = 270;
    const int thickness = width() / 12;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(GetColour(Tone::Accent), thickness, Qt::SolidLine, Qt::RoundCap));
    painter.drawArc(rect().adjusted(thickness, thickness, -thickness, -thickness), -angle_ * kUnit,
                    kLength * kUnit);
}

Switch::Switch(const QString& title, const QString& description, QWidget* before)
    : CardButton(before, title, description, new Knob) {
    setCheckable(true);
}

QWidget* MakeColumn(const std::vector<QWidget*>& rows) {
    auto* column = new QWidget;
    auto* list = new QVBoxLayout(column);
    list->setContentsMargins({});
    list->setSpacing(kGap);
    for (QWidget* row : rows) list->addWidget(row);
    return column;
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

void Fill(QWidget& widget, QWidget* content) {
    auto* layout = new QVBoxLayout(&widget);
    layout->setContentsMargins({});
    layout->addWidget(content);
}

QScrollArea* MakeScrollArea(QWidget* content) {
    auto* scroll = new QScrollArea;
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setFocusPolicy(Qt::NoFocus);  // it follows the focus of what is in it
    scroll->setWidgetResizable(true);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidget(content);
    return scroll;
}

QDialog* MakeDialog(QWidget* parent, const QString& title, const std::vector<QWidget*>& rows,
                    const QString& accept, EnterMeans enterMeans) {
    auto* dialog = new QDialog(parent);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setWindowTitle(title);
    const bool isAgreed = enterMeans == EnterMeans::Accept;
    QPushButton* cancel = MakeButton("취소", isAgreed ? "other" : "main", [=] { dialog->reject(); });
    QPushButton* agree = MakeButton(accept, isAgreed ? "main" : "other", [=] { dialog->accept(); });
    auto* list = new QVBoxLayout(dialog);
    list->setSpacing(kGap);
    list->setSizeConstraint(QLayout::SetFixedSize);
    for (QWidget* row : rows) list->addWidget(row);
    list->addWidget(MakeButtonRow({cancel, agree}), 0, Qt::AlignRight);
    (isAgreed ? agree : cancel)->setDefault(true);
    return dialog;
}

void LetGoOfKeyboard(QWidget& widget) {
    if (widget.isAncestorOf(QApplication::focusWidget())) widget.parentWidget()->setFocus();
}

void Replace(QWidget*& former, QWidget* widget, QLayout& layout) {
    if (former) {
        LetGoOfKeyboard(*former);
        layout.removeWidget(former);
        former->hide();
        former->deleteLater();
    }
    former = widget;
    if (!widget) return;
    layout.addWidget(widget);
    MoveTabStops(*widget);
    widget->show();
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
