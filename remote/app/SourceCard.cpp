#include "remote/app/SourceCard.h"

#include <QEvent>
#include <QPainter>

#include "remote/app/Icons.h"
#include "remote/app/Widgets.h"

namespace rc {

namespace {

constexpr int kLift = 2;  // under the mouse
constexpr int kPadding = 10;
constexpr int kGap = 8;
constexpr int kIconSize = 20;
constexpr int kLargeIconSize = 48;
constexpr double kPreviewRatio = 3.6;  // there is only an icon in it
constexpr double kRadius = 10;

QFont MakeBold(QFont font) {
    font.setBold(true);
    return font;
}

int GetLineHeight(const QWidget& card) {
    return card.fontMetrics().lineSpacing() + 2;
}

int GetPreviewHeight(int cardWidth) {
    return static_cast<int>((cardWidth - 2 * (kLift + kPadding)) / kPreviewRatio);
}

QString GetSecondLine(const ShareSource& source) {
    switch (source.kind) {
        case ShareSourceKind::Full:
            return "모니터 전체를 한 화면으로";
        case ShareSourceKind::Display:
            return source.GetDetail();
        case ShareSourceKind::Window:
            return source.app;
    }
    return {};
}

const char* GetIconName(const ShareSource& source) {
    if (source.kind == ShareSourceKind::Full) return "tiles";
    if (source.kind == ShareSourceKind::Window) return "window";
    return source.primary ? "desktop" : "monitor";
}

QIcon ReadIcon(const QByteArray& file) {
    QPixmap picture;
    return picture.loadFromData(file) ? QIcon(picture) : QIcon();
}

// Its corner, and whether it goes up or down from there.
void PaintTag(QPainter& painter, const QString& text, Tone ground, QPointF corner, bool isAbove) {
    QFont font = painter.font();
    font.setPixelSize(11);
    painter.setFont(font);
    QRectF tag(corner, painter.fontMetrics().size(0, text).grownBy({8, 3, 8, 3}));
    if (isAbove) tag.moveBottom(corner.y());
    painter.setPen(Qt::NoPen);
    painter.setBrush(GetColour(ground));
    painter.drawRoundedRect(tag, 5, 5);
    painter.setPen(GetColour(ground == Tone::Accent ? Tone::OnAccent : Tone::Surface));
    painter.drawText(tag, Qt::AlignCenter, text);
}

}  // namespace

SourceCard::SourceCard() {
    setCheckable(true);
    setCursor(Qt::PointingHandCursor);
    setFocusPolicy(Qt::TabFocus);
}

void SourceCard::Show(const ShareSource& source, Check check) {
    if (source.icon != source_.icon) icon_ = ReadIcon(source.icon);
    source_ = source;
    check_ = check;
    setAccessibleName(source_.label);
    setAccessibleDescription(GetSecondLine(source_));
    setToolTip(MakeTip(source_.GetChoiceLabel()));
    const QSignalBlocker blocker(this);
    setChecked(check_ != Check::Off);
    update();
}

QSize SourceCard::sizeHint() const {
    constexpr int kUsualWidth = 240;
    return {kUsualWidth, heightForWidth(kUsualWidth)};
}

int SourceCard::heightForWidth(int width) const {
    return GetPreviewHeight(width) + 2 * GetLineHeight(*this) + 2 * (kLift + kPadding) + kGap;
}

void SourceCard::enterEvent(QEnterEvent*) {
    update();
}

void SourceCard::leaveEvent(QEvent*) {
    update();
}

void SourceCard::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QRectF frame = QRectF(rect()).adjusted(kLift, kLift, -kLift, -kLift);
    if (underMouse()) frame.translate(0, -kLift);
    PaintFrame(painter, frame);

    const QRectF inside = frame.adjusted(kPadding, kPadding, -kPadding, -kPadding);
    const QRectF preview(inside.topLeft(), QSizeF(inside.width(), GetPreviewHeight(width())));
    PaintPreview(painter, preview);
    PaintTexts(painter, inside.adjusted(0, preview.height() + kGap, 0, 0));
}

void SourceCard::PaintFrame(QPainter& painter, const QRectF& frame) const {
    const bool isOn = isChecked();
    if (underMouse()) {
        painter.setPen(Qt::NoPen);
        painter.setBrush(GetColour(Tone::Line));
        painter.drawRoundedRect(frame.translated(0, 2 * kLift), kRadius, kRadius);
    }
    const Tone border = isOn && hasFocus() ? Tone::Text : isOn || hasFocus() ? Tone::Accent : Tone::Line;
    painter.setPen(QPen(GetColour(border), isOn ? 2 : 1));
    painter.setBrush(GetColour(Tone::Surface));
    painter.drawRoundedRect(frame, kRadius, kRadius);
    if (!isOn) return;
    QColor tint = GetColour(Tone::Accent);
    tint.setAlphaF(0.1F);
    painter.setBrush(tint);
    painter.drawRoundedRect(frame, kRadius, kRadius);
}

void SourceCard::PaintPreview(QPainter& painter, const QRectF& preview) const {
    painter.setPen(Qt::NoPen);
    painter.setBrush(GetColour(Tone::Line));
    painter.drawRoundedRect(preview, kRadius / 2, kRadius / 2);

    QRect place(0, 0, kLargeIconSize, kLargeIconSize);
    place.moveCenter(preview.center().toPoint());
    painter.setOpacity(source_.hidden && !icon_.isNull() ? 0.6 : 1);
    (icon_.isNull() ? MakeIcon(GetIconName(source_), Tone::Faint) : icon_).paint(&painter, place);
    painter.setOpacity(1);

    constexpr QPointF kInset(6, 6);
    if (check_ == Check::First) {
        PaintTag(painter, "시작 화면", Tone::Accent, preview.topLeft() + kInset, false);
    }
    if (source_.hidden) {
        PaintTag(painter, "숨겨진 창", Tone::Faint, preview.bottomLeft() + QPointF(6, -6), true);
    }
    PaintBadge(painter, preview.topRight() + QPointF(-17, 17));
}

void SourceCard::PaintBadge(QPainter& painter, const QPointF& centre) const {
    constexpr double kRadiusOfBadge = 11;
    constexpr int kCheckSize = 14;
    painter.setPen(QPen(GetColour(isChecked() ? Tone::Accent : Tone::Faint), 1.5));
    painter.setBrush(GetColour(isChecked() ? Tone::Accent : Tone::Surface));
    painter.drawEllipse(centre, kRadiusOfBadge, kRadiusOfBadge);
    if (!isChecked()) return;
    QRect place(0, 0, kCheckSize, kCheckSize);
    place.moveCenter(centre.toPoint());
    MakeIcon("check", Tone::OnAccent).paint(&painter, place);
}

void SourceCard::PaintTexts(QPainter& painter, const QRectF& place) const {
    const QRect icon(place.left(), place.center().y() - kIconSize / 2, kIconSize, kIconSize);
    (icon_.isNull() ? MakeIcon(GetIconName(source_), Tone::Text) : icon_).paint(&painter, icon);

    const QString second = GetSecondLine(source_);
    QRectF line = place.adjusted(kIconSize + kGap, 0, 0, 0);
    if (!second.isEmpty()) line.setHeight(place.height() / 2);
    const auto paint = [&](const QString& text, Tone tone, const QFont& font) {
        painter.setFont(font);
        painter.setPen(GetColour(tone));
        const QString cut = painter.fontMetrics().elidedText(text, Qt::ElideRight, line.width());
        painter.drawText(line, Qt::AlignVCenter | Qt::TextSingleLine, cut);
    };
    paint(source_.label, Tone::Text, MakeBold(font()));
    line.translate(0, line.height());
    if (!second.isEmpty()) paint(second, Tone::Faint, font());
}

}  // namespace rc
