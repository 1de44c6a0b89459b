#include "messenger/windows/PokeBanner.h"

#include <QFontMetrics>
#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <QWidget>
#include <QWindow>
#include <algorithm>

#include "messenger/common/Log.h"
#include "platform/Clock.h"
#include "platform/Compositor.h"
#include "platform/IdleClock.h"

namespace {

constexpr std::chrono::milliseconds kFadePeriod(10);
constexpr std::chrono::milliseconds kWatchPeriod(250);
constexpr int64_t kFadeMs = 200;

constexpr int kLongestText = 10'000;  // what is longer fits on no screen, but takes seconds to lay out

constexpr QColor kDimming(0, 0, 0, 115);
constexpr int kTextFlags = Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap;

int Limit(int value, int least, int most, int usual) {
    return value < 1 ? usual : std::clamp(value, least, most);
}

QFont MakeFont(int pixels, QFont::Weight weight) {
    QFont font = QGuiApplication::font();
    font.setPixelSize(pixels);
    font.setWeight(weight);
    return font;
}

QSize Measure(const QString& text, const QFont& font, int width) {
    return QFontMetrics(font).boundingRect(QRect(0, 0, width, 0), kTextFlags, text).size();
}

// The largest in which the text fits.
QFont ChooseFont(const QString& text, QSize room, int largest) {
    int fits = 8;
    int tooLarge = std::max(largest, fits) + 1;
    while (tooLarge - fits > 1) {
        const int middle = (fits + tooLarge) / 2;
        const QSize size = Measure(text, MakeFont(middle, QFont::Black), room.width());
        const bool isFitting = size.width() <= room.width() && size.height() <= room.height();
        (isFitting ? fits : tooLarge) = middle;
    }
    return MakeFont(fits, QFont::Black);
}

// Covers one screen, panels included.
class BannerWindow : public QWidget {
public:
    // The texts stay with the caller: update() shows what they have become.
    BannerWindow(const QRect& monitor, const QString& text, const QString& sender)
        : QWidget(nullptr, Qt::X11BypassWindowManagerHint | Qt::WindowStaysOnTopHint |
                               Qt::WindowTransparentForInput | Qt::WindowDoesNotAcceptFocus),
          text_(text),
          sender_(sender) {
        setAttribute(Qt::WA_TranslucentBackground);
        setAttribute(Qt::WA_ShowWithoutActivating);
        setGeometry(monitor);
    }

protected:
    void paintEvent(QPaintEvent*) override {
        const QSize room(width() * 84 / 100, height() * 60 / 100);
        const QFont senderFont = MakeFont(std::clamp(height() * 3 / 100, 16, 32), QFont::DemiBold);
        const QFont textFont = ChooseFont(text_, room, height() * 22 / 100);
        const QString from = sender_ + "님";
        const int textTop = Measure(from, senderFont, room.width()).height() + height() * 3 / 100;
        const int total = textTop + Measure(text_, textFont, room.width()).height();
        const QRect place((width() - room.width()) / 2, std::max(0, (height() - total) / 2), room.width(),
                          total);

        QPainter painter(this);
        painter.fillRect(rect(), kDimming);
        painter.setPen(Qt::white);
        painter.setFont(senderFont);
        painter.drawText(place, kTextFlags, from);
        painter.setFont(textFont);
        painter.drawText(place.adjusted(0, textTop, 0, 0), kTextFlags, text_);
    }

private:
    const QString& text_;
    const QString& sender_;
};

QList<QRect> GetMonitors() {
    QList<QRect> monitors;
    for (const QScreen* screen : QGuiApplication::screens()) monitors += screen->geometry();
    return monitors;
}

}  // namespace

CPokeBanner::CPokeBanner() = default;
CPokeBanner::~CPokeBanner() = default;

bool CPokeBanner::Show(const QString& text, const QString& sender, const Stay& stay) {
    if (text.isEmpty() || !IsCompositorRunning()) return false;
    shownAt_ = TickMs();
    if (!IsShowing()) holdStart_ = shownAt_;
    SetText(text, sender);
    stay_ = {.durationMs = std::clamp(stay.durationMs, 1000, 10'000),
             .holdWhileIdle = stay.holdWhileIdle,
             .idleThresholdMs = Limit(stay.idleThresholdMs, 5000, 3'600'000, 60'000),
             .maxHoldMs = Limit(stay.maxHoldMs, 60'000, 86'400'000, 43'200'000)};
    endAt_ = shownAt_ + stay_.durationMs;
    if (stay_.holdWhileIdle) {
        const IdleInfo user = GetIdleInfo();
        stay_.holdWhileIdle = MayHold(user);
        if (stay_.holdWhileIdle && IsAway(user) == true) endAt_.reset();
    }
    CreateWindows();
    watchTimer_.StartRepeating(kWatchPeriod);
    DebugLog(
        QString(
            "[PokeBanner] 표시 monitors=%1 dur=%2 from=%3 hold=%4 held=%5 idleTh=%6 maxHold=%7 capSpent=%8")
            .arg(windows_.size())
            .arg(stay_.durationMs)
            .arg(sender_)
            .arg(stay_.holdWhileIdle)
            .arg(!endAt_)
            .arg(stay_.idleThresholdMs)
            .arg(stay_.maxHoldMs)
            .arg(capSpentAt_.has_value()));
    return true;
}

bool CPokeBanner::ReplaceText(const QString& text, const QString& sender) {
    if (text.isEmpty() || !IsShowing()) return false;
    SetText(text, sender);
    for (const auto& window : windows_) window->update();
    DebugLog(QString("[PokeBanner] 글자 교체 (수명·상한 유지) held=%1").arg(!endAt_));
    return true;
}

void CPokeBanner::SetText(const QString& text, const QString& sender) {
    text_ = text.left(kLongestText);
    sender_ = sender.isEmpty() ? "누군가" : sender;
}

void CPokeBanner::Cancel() {
    if (!IsShowing()) return;
    DebugLog(QString("[PokeBanner] 취소 (로그아웃/명시적 제거) held=%1").arg(!endAt_));
    Close();
}

void CPokeBanner::CreateWindows() {
    windows_.clear();
    monitors_ = GetMonitors();
    for (const QRect& monitor : monitors_) {
        windows_.push_back(std::make_unique<BannerWindow>(monitor, text_, sender_));
        windows_.back()->setWindowOpacity(GetFadeAlpha());
        windows_.back()->show();
    }
    fadeTimer_.StartRepeating(kFadePeriod);
}

void CPokeBanner::Close() {
    windows_.clear();
    fadeTimer_.Stop();
    watchTimer_.Stop();
}

double CPokeBanner::GetFadeAlpha() const {
    const int64_t now = TickMs();
    const int64_t nearestEnd = std::min(now - shownAt_, endAt_ ? *endAt_ - now : kFadeMs);
    return static_cast<double>(std::clamp<int64_t>(nearestEnd, 0, kFadeMs)) / kFadeMs;
}

void CPokeBanner::OnFade() {
    if (endAt_ && TickMs() >= *endAt_) return Close();
    const double alpha = GetFadeAlpha();
    for (const auto& window : windows_) {
        QWindow& shown = *window->windowHandle();
        if (shown.opacity() != alpha) SetOpacity(shown, alpha);
    }
    if (!endAt_ && alpha == 1) fadeTimer_.Stop();  // it may stand so for hours
}

void CPokeBanner::OnWatch() {
    if (monitors_ != GetMonitors()) FollowMonitors();
    if (IsShowing() && stay_.holdWhileIdle) CheckHold();
}

void CPokeBanner::FollowMonitors() {
    if (!stay_.holdWhileIdle) return Close();
    CreateWindows();
    DebugLog(QString("[PokeBanner] 모니터 재배치 monitors=%1").arg(windows_.size()));
}

void CPokeBanner::CheckHold() {
    const int64_t now = TickMs();
    if (now - holdStart_ >= stay_.maxHoldMs) {
        DebugLog(QString("[PokeBanner] 유지 상한 도달 (%1 ms) → 닫음").arg(stay_.maxHoldMs));
        capSpentAt_ = now;
        return Close();
    }
    const std::optional<bool> isAway = IsAway(GetIdleInfo());
    const bool isHeld = !endAt_;
    if (!isAway || *isAway == isHeld) return;
    if (*isAway) {
        endAt_.reset();
        DebugLog("[PokeBanner] 자리에 없음 → 유지 시작");
    } else {
        endAt_ = now + stay_.durationMs;
        fadeTimer_.StartRepeating(kFadePeriod);
        DebugLog(QString("[PokeBanner] 입력 감지 → %1 ms 뒤 닫음").arg(stay_.durationMs));
    }
}

// Nothing when nobody can tell.
std::optional<bool> CPokeBanner::IsAway(const IdleInfo& user) const {
    if (user.isLocked) return true;
    if (!user.idleTime) return std::nullopt;
    return user.idleTime->count() >= stay_.idleThresholdMs;
}

// Not after the limit has ended a banner, until the user has touched something since.
bool CPokeBanner::MayHold(const IdleInfo& user) {
    const bool hasBeenBack = IsAway(user) == false || (capSpentAt_ && user.idleTime &&
                                                       *capSpentAt_ < TickMs() - user.idleTime->count());
    if (hasBeenBack) capSpentAt_.reset();
    return !capSpentAt_;
}
