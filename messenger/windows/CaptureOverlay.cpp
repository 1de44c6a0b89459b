#include "messenger/windows/CaptureOverlay.h"

#include <QCursor>
#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <algorithm>
#include <utility>

#include "messenger/windows/MonitorShot.h"

namespace {

constexpr std::chrono::minutes kPatience(2);  // since the last input
constexpr QColor kCover(43, 45, 49);

// The window's place in pixels. Qt scales sizes, but leaves the monitor's corner where it is.
QRect GetPixels(const QWindow& window) {
    const double scale = window.screen()->devicePixelRatio();
    const QPoint corner = window.screen()->geometry().topLeft();
    const QRect frame = window.frameGeometry();
    return {corner + (QPointF(frame.topLeft() - corner) * scale).toPoint(),
            (QSizeF(frame.size()) * scale).toSize()};
}

void Cover(QImage& picture, const QScreen& monitor, const QRegion& covered) {
    QPainter painter(&picture);
    painter.scale(1 / picture.devicePixelRatio(), 1 / picture.devicePixelRatio());
    painter.translate(-monitor.geometry().topLeft());
    for (const QRect& place : covered) painter.fillRect(place, kCover);
}

}  // namespace

// A window that lies over one of ours is among them: better too much than a line of the message.
QRegion CCaptureOverlay::FindOwnWindows() {
    QRegion places;
    for (const QWindow* window : QGuiApplication::topLevelWindows()) {
        if (window->isExposed()) places += GetPixels(*window);
    }
    return places;
}

bool CCaptureOverlay::Show(ScreenPictures pictures, const QRegion& covered, Completion onEnd) {
    const QList<QScreen*> monitors = QGuiApplication::screens();
    const bool areAllThere =
        std::ranges::none_of(pictures, &QImage::isNull) && std::ssize(pictures) == monitors.size();
    if (!monitors_.empty() || !areAllThere) return false;
    for (int i = 0; i < monitors.size(); ++i) {
        Cover(pictures[i], *monitors[i], covered);
        monitors_.push_back(new MonitorShot(*this, *monitors[i], std::move(pictures[i])));
    }
    onEnd_ = std::move(onEnd);
    WatchDesktop();
    for (MonitorShot* monitor : monitors_) monitor->show();
    const auto pointed = std::find_if(monitors_.begin(), monitors_.end(), [](const MonitorShot* monitor) {
        return monitor->geometry().contains(QCursor::pos());
    });
    keyboard_.emplace(pointed == monitors_.end() ? *monitors_.front() : **pointed);
    TouchActivity();
    return true;
}

// All of it queued: the keyboard may be on its way from one of our windows to the next, and what ends the
// overlay must not do so in the middle of the desktop's news.
void CCaptureOverlay::WatchDesktop() {
    watch_ = std::make_unique<QObject>();
    const auto follow = [this](auto* sender, auto signal, auto slot) {
        QObject::connect(sender, signal, watch_.get(), slot, Qt::QueuedConnection);
    };
    const auto onDisplayChanged = [this] { Finish(End::DisplayChanged); };
    follow(qGuiApp, &QGuiApplication::focusWindowChanged, [this] { OnKeyboardMoved(); });
    follow(qGuiApp, &QGuiApplication::screenAdded, onDisplayChanged);
    follow(qGuiApp, &QGuiApplication::screenRemoved, onDisplayChanged);
    for (QScreen* monitor : QGuiApplication::screens()) {
        follow(monitor, &QScreen::geometryChanged, onDisplayChanged);
        follow(monitor, &QScreen::logicalDotsPerInchChanged, onDisplayChanged);
    }
}

void CCaptureOverlay::OnKeyboardMoved() {
    const auto& windows = monitors_;
    const bool hasKeyboard =
        std::find(windows.begin(), windows.end(), QGuiApplication::focusWindow()) != windows.end();
    if (hadKeyboard_ && !hasKeyboard) return Finish(End::Deactivated);
    hadKeyboard_ = hasKeyboard;
}

void CCaptureOverlay::TouchActivity() {
    patience_.StartOnce(kPatience);
}

void CCaptureOverlay::Finish(End end, const QImage& shot) {
    const Completion onEnd = std::exchange(onEnd_, {});
    Close();
    if (onEnd) onEnd(end, shot);
}

void CCaptureOverlay::Close() {
    watch_.reset();
    patience_.Stop();
    onEnd_ = {};
    hadKeyboard_ = false;
    keyboard_.reset();
    for (MonitorShot* monitor : std::exchange(monitors_, {})) {
        monitor->hide();
        monitor->deleteLater();  // it may be telling us what the user has done
    }
}
