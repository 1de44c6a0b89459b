// What a trusted page may ask of the desktop, as in any browser. Other pages are refused.

#include <QFileInfo>
#include <QPrintDialog>
#include <QWebEngineDownloadRequest>
#include <QWebEngineFullScreenRequest>
#include <QWebEngineProfile>
#include <QWebEngineSettings>
#include <algorithm>

#include "platform/FileNames.h"
#include "platform/web/EnginePageHost.h"

namespace {

// A file name holds 255 bytes, of which a Korean letter takes three. Some are left for a number, and for the
// ".download" that the engine adds while the file is on its way.
constexpr int kLongestStem = 215;
constexpr int kLongestSuffix = 20;

// The name that the download suggests, if necessary with a number: no file of the folder has it, and none
// that is still on its way there.
QString FindFreeName(const QWebEngineDownloadRequest& download, const QString& folder) {
    const auto others = download.parent()->findChildren<QWebEngineDownloadRequest*>();
    const auto isTaken = [&](const QString& name) {
        return QFileInfo::exists(folder + "/" + name) ||
               std::any_of(others.begin(), others.end(), [&](const QWebEngineDownloadRequest* other) {
                   return other != &download && other->downloadFileName() == name;
               });
    };
    const QFileInfo suggested(download.suggestedFileName());  // it may be a whole path
    const QString stem = CutToBytes(suggested.completeBaseName(), kLongestStem);
    const QString suffix = CutToBytes(suggested.suffix(), kLongestSuffix);
    const QString ending = suffix.isEmpty() ? QString() : "." + suffix;
    QString name = stem + ending;
    for (int i = 1; isTaken(name); ++i) name = stem + QString(" (%1)").arg(i) + ending;
    return name;
}

std::vector<MediaDevice> GetDevices(QWebEnginePage::Feature feature) {
    switch (feature) {
        case QWebEnginePage::MediaAudioCapture:
            return {MediaDevice::Microphone};
        case QWebEnginePage::MediaVideoCapture:
            return {MediaDevice::Camera};
        case QWebEnginePage::MediaAudioVideoCapture:
            return {MediaDevice::Microphone, MediaDevice::Camera};
        default:
            return {};
    }
}

}  // namespace

void EnginePageHost::ServeRequests() {
    QObject::connect(page_->profile(), &QWebEngineProfile::downloadRequested, &inbox_,
                     [this](QWebEngineDownloadRequest* download) { OnDownloadRequested(*download); });
    QObject::connect(view_, &QWebEngineView::printRequested, &inbox_, [this] { OnPrintRequested(); });
    QObject::connect(page_, &QWebEnginePage::featurePermissionRequested, &inbox_,
                     [this](const QUrl& origin, QWebEnginePage::Feature feature) {
                         OnPermissionRequested(origin, feature);
                     });
    QObject::connect(page_, &QWebEnginePage::fullScreenRequested, &inbox_,
                     [this](QWebEngineFullScreenRequest request) {
                         request.accept();
                         FillScreen(request.toggleOn());
                     });
}

void EnginePageHost::ShowNetworkAddresses() {
    page_->setFeaturePermission(QUrl(loadedOrigin_), QWebEnginePage::MediaVideoCapture,
                                QWebEnginePage::PermissionGrantedByUser);
}

void EnginePageHost::FillScreen(bool isFull) {
    fillsScreen_ = isFull;
    QWidget& window = *view_->window();
    window.setWindowState(window.windowState().setFlag(Qt::WindowFullScreen, isFull));
}

// The engine itself answers for these, by settings that are off at first.
void EnginePageHost::SetRightsOf(const QUrl& address) {
    for (const auto right :
         {QWebEngineSettings::JavascriptCanAccessClipboard, QWebEngineSettings::JavascriptCanPaste,
          QWebEngineSettings::FullScreenSupportEnabled}) {
        page_->settings()->setAttribute(right, IsTrusted(address));
    }
    // Else a page that signs in by itself is silent until somebody clicks in it.
    page_->settings()->setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, !IsTrusted(address));
}

void EnginePageHost::OnDownloadRequested(QWebEngineDownloadRequest& download) {
    if (download.page() != page_) return;
    if (!IsTrusted(GetAddress())) {
        if (onForeignDownload_) onForeignDownload_(download.url());
        return;
    }
    const QString folder = page_->profile()->downloadPath();
    download.setDownloadDirectory(folder);
    download.setDownloadFileName(FindFreeName(download, folder));
    QObject::connect(&download, &QWebEngineDownloadRequest::isFinishedChanged, &download,
                     &QObject::deleteLater);
    download.accept();
}

void EnginePageHost::OnPrintRequested() {
    if (printDialog_ || !IsTrusted(GetAddress())) return;
    printDialog_ = new QPrintDialog(view_);
    QObject::connect(printDialog_, &QDialog::accepted, &inbox_, [this] {
        printDialog_->setParent(nullptr);  // the printer is its own, and goes on when the page is closed
        view_->print(printDialog_->printer());
    });
    QObject::connect(printDialog_, &QDialog::rejected, printDialog_, &QObject::deleteLater);
    QObject::connect(view_, &QWebEngineView::printFinished, printDialog_, &QObject::deleteLater);
    printDialog_->open();
}

void EnginePageHost::OnPermissionRequested(const QUrl& origin, QWebEnginePage::Feature feature) {
    const auto answer = [this, host = anchor_.GetTarget(), origin, feature](bool isAllowed) {
        if (!host.IsAlive()) return;
        page_->setFeaturePermission(
            origin, feature,
            isAllowed ? QWebEnginePage::PermissionGrantedByUser : QWebEnginePage::PermissionDeniedByUser);
    };
    const std::vector<MediaDevice> devices = GetDevices(feature);
    // The origin is that of the frame that asks.
    const bool mayAsk = !devices.empty() && IsTrusted(GetAddress()) && IsTrusted(origin) && onMediaRequest_;
    mayAsk ? onMediaRequest_(devices, answer) : answer(false);
}
