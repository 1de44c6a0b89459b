#include "platform/ScreenPicture.h"

#include <QEventLoop>
#include <QFile>
#include <QGuiApplication>
#include <QPixmap>
#include <QScreen>
#include <QThreadPool>
#include <QTimer>
#include <QUrl>
#include <chrono>

#include "platform/DesktopPortal.h"

namespace {

// The desktop's picture has all monitors in it. Qt scales their sizes, but leaves their corners where they
// are.
ScreenPictures CutByMonitors(const QImage& desktop) {
    ScreenPictures pictures;
    for (const QScreen* monitor : QGuiApplication::screens()) {
        const double scale = monitor->devicePixelRatio();
        const QRect place = monitor->geometry();
        pictures.push_back(desktop.copy(QRect(place.topLeft(), place.size() * scale)));
        pictures.back().setDevicePixelRatio(scale);
    }
    return pictures;
}

QImage ReadAndRemove(const QString& file) {
    const QImage picture(file);
    QFile::remove(file);
    return picture.convertToFormat(QImage::Format_RGB32);
}

// In a program that ends: nobody would remove the picture any more. GNOME's question can't be taken back: its
// portal hears of that only once the user has answered.
void AwaitPicture(DesktopPortal* portal) {
    constexpr std::chrono::seconds kPatience(5);
    QEventLoop loop;
    QObject::connect(portal, &QObject::destroyed, &loop, &QEventLoop::quit);
    QTimer::singleShot(kPatience, portal, &QObject::deleteLater);  // the user is still being asked
    loop.exec(QEventLoop::ExcludeUserInputEvents);
}

// The desktop leaves its picture in the user's folder. So we wait for it even when nobody wants it any more.
void AskDesktop(UiAnchor::Target receiver, OnScreenPictures onTaken) {
    auto* portal = new DesktopPortal;
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, portal, [portal] { AwaitPicture(portal); });
    const auto onAnswer = [=](const std::optional<QVariantMap>& results) {
        portal->deleteLater();
        if (!results) {
            return PostToUi(receiver, [onTaken] {
                onTaken(IsPortalThere() ? std::nullopt : std::optional(CutByMonitors({})));
            });
        }
        const QString file = results->value("uri").toUrl().toLocalFile();
        QThreadPool::globalInstance()->start([=] {
            PostToUi(receiver, [onTaken, desktop = ReadAndRemove(file)] { onTaken(CutByMonitors(desktop)); });
        });
    };
    portal->Ask("org.freedesktop.portal.Screenshot", "Screenshot", {""}, {{"interactive", false}}, onAnswer);
}

}  // namespace

void TakeScreenPictures(UiAnchor::Target receiver, OnScreenPictures onTaken) {
    if (UsesPortal()) return AskDesktop(std::move(receiver), std::move(onTaken));
    const bool isSeen = !qEnvironmentVariableIsSet("WAYLAND_DISPLAY");
    ScreenPictures pictures;
    for (QScreen* monitor : QGuiApplication::screens()) {
        pictures.push_back(isSeen ? monitor->grabWindow().toImage().convertToFormat(QImage::Format_RGB32)
                                  : QImage());
    }
    onTaken(pictures);
}
