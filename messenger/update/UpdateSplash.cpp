#include "messenger/update/UpdateSplash.h"

#include <QGuiApplication>
#include <QPainter>
#include <QRegularExpression>
#include <QScreen>
#include <algorithm>

#include "messenger/common/AppSettings.h"
#include "platform/Numbers.h"
#include "platform/TaskBar.h"

namespace {

constexpr QSize kDesignSize(480, 117);
constexpr QColor kBackground(26, 26, 26);

struct SplashColors {
    QColor track{47, 49, 54};
    QColor filled{220, 221, 222};
    QColor text{200, 200, 200};
};

const SplashColors& GetSplashColors() {
    static const SplashColors colors = [] {
        const IniFile settings(GetInstallAppIniPath());
        const auto read = [&](const char* key, const QColor& fallback) {
            return ParseHexColor(settings.GetText("splash", key), fallback);
        };
        const SplashColors defaults;
        return SplashColors{read("trackColor", defaults.track), read("filledColor", defaults.filled),
                            read("textColor", defaults.text)};
    }();
    return colors;
}

void DrawBar(QPainter& painter, const QRectF& bar, const QColor& color) {
    painter.setBrush(color);
    painter.drawRoundedRect(bar, bar.height() / 2, bar.height() / 2);
}

}  // namespace

UpdateSplash::UpdateSplash(const QString& programDir)
    : QWidget(nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint),
      picture_(programDir + "/launcher.png") {
    setFixedSize(picture_.isNull() ? kDesignSize : picture_.size());
    move(QGuiApplication::primaryScreen()->geometry().center() - rect().center());
    winId();  // makes the window
    HideFromTaskBar(*windowHandle());
    show();
}

void UpdateSplash::SetProgress(int percent) {
    percent_ = std::clamp(percent, 0, 100);
    update();
}

void UpdateSplash::paintEvent(QPaintEvent*) {
    const SplashColors& colors = GetSplashColors();
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.setPen(Qt::NoPen);
    picture_.isNull() ? painter.fillRect(rect(), kBackground) : painter.drawImage(rect(), picture_);

    const double scaleX = double(width()) / kDesignSize.width();
    const double scaleY = double(height()) / kDesignSize.height();
    QRect bar(qRound(35 * scaleX), qRound(69 * scaleY), qRound(410 * scaleX), qRound(4 * scaleY));
    DrawBar(painter, bar, colors.track);
    if (percent_ > 0) {
        bar.setWidth(std::max(percent_ * bar.width() / 100, bar.height()));
        DrawBar(painter, bar, colors.filled);
    }

    QFont font = painter.font();
    font.setPixelSize(11);
    painter.setFont(font);
    painter.setPen(colors.text);
    painter.drawText(QRectF(0, 88 * scaleY, width(), 14 * scaleY),
                     Qt::AlignHCenter | Qt::AlignTop | Qt::TextDontClip, QString("%1%").arg(percent_));
}

QColor ParseHexColor(const QString& text, const QColor& fallback) {
    static const QRegularExpression form("^#?([0-9a-fA-F]{6})([0-9a-fA-F]{2})?$");
    const QRegularExpressionMatch match = form.match(text);
    if (!match.hasMatch()) return fallback;
    QColor color("#" + match.captured(1));
    if (match.hasCaptured(2)) color.setAlpha(match.captured(2).toInt(nullptr, 16));
    return color;
}
